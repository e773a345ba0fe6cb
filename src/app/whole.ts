import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { listenEarly } from './early';

export { App } from './App';

listenEarly();
// Opens the database now: it takes a while, and is needed next.
getPowerSyncInstance();
