/** The end states are the same texts in both, so that a display needn't know which of the two runs. */
const ENDS = { COMPLETED: 'completed', FAILED: 'failed', CANCELLED: 'cancelled' } as const;

export const BackupStatus = {
  IDLE: 'idle',
  PREPARING: 'preparing',
  CHECKPOINTING: 'checkpointing',
  CREATING_SNAPSHOT: 'creating_snapshot',
  ENCRYPTING: 'encrypting',
  COMPRESSING: 'compressing',
  UPLOADING: 'uploading',
  ...ENDS,
} as const;
export type BackupStatus = (typeof BackupStatus)[keyof typeof BackupStatus];

export const RestoreStatus = {
  IDLE: 'idle',
  DOWNLOADING: 'downloading',
  EXTRACTING: 'extracting',
  VALIDATING: 'validating',
  DECRYPTING: 'decrypting',
  CLOSING_DATABASE: 'closing_database',
  REPLACING_DATABASE: 'replacing_database',
  VERIFYING_INTEGRITY: 'verifying_integrity',
  RECONNECTING: 'reconnecting',
  ...ENDS,
} as const;
export type RestoreStatus = (typeof RestoreStatus)[keyof typeof RestoreStatus];

export type BackupProgress = {
  status: BackupStatus | RestoreStatus;
  /** percent */
  progress: number;
  currentStep: string;
  /** only on the report of a failure */
  error?: string;
  /** It can't be stopped any more: what it does is already in force. */
  isFinal?: boolean;
};

export type BackupResult = {
  /** in the cloud drive */
  path: string;
  size: number;
  /** milliseconds, the same number as in the archive's name */
  timestamp: number;
};

export type BackupListEntry = {
  name: string;
  path: string;
  size: number;
  createdAt: Date;
  /** which of the person's devices has made it; earlier versions didn't say */
  device?: string;
};
