import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { listenEarly } from './early';

export { App } from './App';

listenEarly();
// It takes a while to open, and is wanted next.
getPowerSyncInstance();
