/** "denied" may still be asked, "blocked" no longer. */
export type PermissionStatus = 'granted' | 'limited' | 'denied' | 'blocked' | 'unavailable';
export type Permission = 'camera' | 'microphone' | 'photos' | 'storage';

export type Permissions = {
  /** Without asking the person. */
  check(permission: Permission): Promise<PermissionStatus>;
  /** Asks when the system allows it. */
  request(permission: Permission): Promise<PermissionStatus>;
  /** where a person unblocks the microphone, in the words that the system uses */
  microphoneSettings: string;
  /** How long the system takes to hand over a microphone that was just granted. */
  settleMs: number;
  /** not in browsers */
  canOpenSettings: boolean;
  openSettings(): Promise<void>;
};
