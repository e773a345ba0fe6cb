/** Entries of the system key store that hold private keys: each name is the entry's service and its account. */
export const SIGNAL_KEYCHAIN = {
  IDENTITY_KEY: 'mivra-signal-identity',
  PREKEYS: 'mivra-signal-prekeys',
  SIGNED_PREKEY: 'mivra-signal-signed-prekey',
  /** no keys, but whose the person trusts */
  TRUST: 'mivra-signal-trust',
} as const;

export const SIGNAL_CONFIG = {
  SIGNED_PREKEY_ROTATION_DAYS: 7,
  SIGNED_PREKEY_RETENTION_DAYS: 30,
  PREKEY_BATCH_SIZE: 100,
  PREKEY_REPLENISH_THRESHOLD: 20,
} as const;

/** The two kinds of pairwise messages: on an established session, and one that also sets the session up. */
export const SIGNAL_MESSAGE_TYPE = {
  WhisperMessage: 1,
  PreKeyWhisperMessage: 3,
} as const;
