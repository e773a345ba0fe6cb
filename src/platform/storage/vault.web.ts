/*
 * Keeps the vault in a sealed store of its own.
 */
import { openSealedStore } from './sealed-store.web';
import type { Vault } from './secrets.types';

export const vault: Vault = openSealedStore('mivra-vault');
