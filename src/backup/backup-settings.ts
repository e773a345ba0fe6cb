/*
 * Keeps one person's backup settings in a zustand store and in a keyValue record under that
 * person's key. The setters go through `change`, which updates the store at once and then merges
 * the change into the record; initializeForUser fills the store from the record, and clearForUser
 * empties the store but leaves the record. Reading and writing take turns under one name, STORED.
 * Until initializeForUser has finished, the store shows the defaults or the settings held before.
 */
import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { exclusively } from '@/platform/tabs/exclusively';
import type { BackupFrequency } from './backup-constants';

/** What is stored, in this order. */
export type BackupSettings = {
  /** automatic backups are on */
  enabled: boolean;
  frequency: BackupFrequency;
  lastBackupAt: number | null;
  lastBackupSize: number | null;
  encryptionEnabled: boolean;
  usePassphrase: boolean;
  /** this device holds a backup key made from a passphrase */
  passphraseConfigured: boolean;
  /** when the person last proved that they know the passphrase */
  lastPassphraseVerifiedAt: number | null;
};

export const DEFAULT_BACKUP_SETTINGS: BackupSettings = {
  enabled: false,
  frequency: 'weekly',
  lastBackupAt: null,
  lastBackupSize: null,
  encryptionEnabled: true,
  usePassphrase: true,
  passphraseConfigured: false,
  lastPassphraseVerifiedAt: null,
};

type State = BackupSettings & { userId: string | null };
type Actions = {
  setEnabled(enabled: boolean): void;
  setFrequency(frequency: BackupFrequency): void;
  setEncryptionEnabled(encryptionEnabled: boolean): void;
  setUsePassphrase(usePassphrase: boolean): void;
  setPassphraseConfigured(passphraseConfigured: boolean): void;
  setLastPassphraseVerifiedAt(lastPassphraseVerifiedAt: number): void;
  /** null when no backup is left */
  updateLastBackup(lastBackupAt: number | null, lastBackupSize: number | null): void;
  resetSettings(): void;
  initializeForUser(userId: string): Promise<void>;
  clearForUser(): void;
};

/**
 * Taken from the defaults, so a new setting is stored once it has a default. userId and the
 * actions are not among them.
 */
const FIELDS = Object.keys(DEFAULT_BACKUP_SETTINGS) as (keyof BackupSettings)[];
const keyOf = (userId: string | null) => (userId ? `@mivra_backup_settings_${userId}` : '@mivra_backup_settings');

const STORED = 'backup settings';

async function readSettings(userId: string | null): Promise<Partial<BackupSettings>> {
  try {
    return JSON.parse((await keyValue.read(keyOf(userId))) ?? '{}');
  } catch (failure) {
    log.error('[BackupSettings] Failed to load user settings:', failure);
    // A record that can't be read or parsed counts as empty: the defaults, or at a change the
    // values in memory, take its place.
    return {};
  }
}

/** The signed-in person's backup settings. Each change is stored at once, without waiting for it. */
export const useBackupSettingsStore = create<State & Actions>()((set, get) => {
  /** The latest user asked for. Prevents a race: an earlier user's settings may arrive later. */
  let wanted: string | null = null;

  /** Merged into what is stored now, since another tab may have changed other settings. */
  const change = (settings: Partial<BackupSettings>) => {
    set(settings);
    // Taken before waiting, so the change is written for the person who made it even if somebody
    // else signs in meanwhile.
    const { userId, ...state } = get();
    exclusively(STORED, async () => {
      // Later entries win. If memory says weekly, another tab has stored daily and the change is
      // enabled: true, the record gets daily and true, while this tab's memory stays at weekly.
      const record = { ...state, ...(await readSettings(userId)), ...settings };
      // FIELDS as the second argument lets only these names through, in their order; it leaves out
      // the actions and unknown fields of the stored record.
      await keyValue.write(keyOf(userId), JSON.stringify(record, FIELDS));
    }).catch((failure) => log.error('[BackupSettings] Failed to persist settings:', failure));
  };

  return {
    ...DEFAULT_BACKUP_SETTINGS,
    userId: null,
    setEnabled: (enabled) => change({ enabled }),
    setFrequency: (frequency) => change({ frequency }),
    setEncryptionEnabled: (encryptionEnabled) => change({ encryptionEnabled }),
    setUsePassphrase: (usePassphrase) => change({ usePassphrase }),
    setPassphraseConfigured: (passphraseConfigured) => change({ passphraseConfigured }),
    setLastPassphraseVerifiedAt: (lastPassphraseVerifiedAt) => change({ lastPassphraseVerifiedAt }),
    updateLastBackup: (lastBackupAt, lastBackupSize) => change({ lastBackupAt, lastBackupSize }),
    // The defaults have no userId, so the store stays with the same person and their record is
    // overwritten in full.
    resetSettings: () => change(DEFAULT_BACKUP_SETTINGS),
    async initializeForUser(userId) {
      wanted = userId;
      // zustand makes a new state object at a change, so comparing references later shows whether
      // one happened.
      const before = get();
      const stored = await exclusively(STORED, () => readSettings(userId));
      // A change made here during the read is newer than what was read.
      const isNewer = before.userId === userId && before !== get();
      // `wanted` differs when another person was asked for or the settings were cleared during the
      // read. Stored values lie over the defaults, so a record of {"enabled":true} still gets the
      // weekly frequency.
      if (wanted === userId && !isNewer) set({ ...DEFAULT_BACKUP_SETTINGS, ...stored, userId });
    },
    clearForUser() {
      wanted = null;
      set({ ...DEFAULT_BACKUP_SETTINGS, userId: null });
    },
  };
});

onClearPersonalData('backup settings', () => useBackupSettingsStore.getState().clearForUser());

/** @public */
export const useBackupEnabled = () => useBackupSettingsStore((state) => state.enabled);
/** @public */
export const useBackupFrequency = () => useBackupSettingsStore((state) => state.frequency);
/**
 * The selector builds a new object every time; useShallow keeps the former one while both values
 * are equal, so changes to other settings don't render the component again.
 */
export const useLastBackupInfo = () =>
  useBackupSettingsStore(useShallow(({ lastBackupAt, lastBackupSize }) => ({ lastBackupAt, lastBackupSize })));
/** @public */
export const useEncryptionSettings = () =>
  useBackupSettingsStore(
    useShallow(({ encryptionEnabled, usePassphrase, passphraseConfigured }) => ({
      encryptionEnabled,
      usePassphrase,
      passphraseConfigured,
    })),
  );
/** @public */
export const useSetEnabled = () => useBackupSettingsStore((state) => state.setEnabled);
/** @public */
export const useSetFrequency = () => useBackupSettingsStore((state) => state.setFrequency);
/** @public */
export const useSetUsePassphrase = () => useBackupSettingsStore((state) => state.setUsePassphrase);
/** @public */
export const useSetPassphraseConfigured = () => useBackupSettingsStore((state) => state.setPassphraseConfigured);
/** @public */
export const useInitializeForUser = () => useBackupSettingsStore((state) => state.initializeForUser);

/** For code outside screens. */
export function getBackupSettings(): State {
  const { userId, ...state } = useBackupSettingsStore.getState();
  return { ...(Object.fromEntries(FIELDS.map((field) => [field, state[field]])) as BackupSettings), userId };
}

export const updateLastBackupInfo = (lastBackupAt: number | null, lastBackupSize: number | null) =>
  useBackupSettingsStore.getState().updateLastBackup(lastBackupAt, lastBackupSize);
