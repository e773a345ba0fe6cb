const CODES = [
  'IDENTITY_KEY_NOT_FOUND',
  'REGISTRATION_ID_NOT_FOUND',
  'PREKEY_NOT_FOUND',
  'SESSION_NOT_FOUND',
  'KEYCHAIN_ERROR',
  'ENCRYPTION_FAILED',
  'DECRYPTION_FAILED',
  'BACKUP_FAILED',
  'RESTORE_FAILED',
  'SESSION_BUILD_FAILED',
  'NO_RECIPIENT_DEVICES',
  'DIRECT_SESSION_RESET_REQUIRED',
  'GROUP_SENDER_KEY_MISSING',
  'GROUP_SENDER_KEY_MISMATCH',
  'GROUP_INVALID_SIGNATURE',
  'GROUP_MESSAGE_KEY_EXPIRED',
  'GROUP_TOO_MANY_SKIPPED_MESSAGES',
  'GROUP_DECRYPT_AUTH_FAILED',
  'SENDER_KEY_DISTRIBUTION_DECRYPT_FAILED',
  'SENDER_KEY_DISTRIBUTION_INVALID_PAYLOAD',
  'SENDER_KEY_DISTRIBUTION_INCOMPLETE',
  'CHANNEL_PUSH_TIMEOUT',
  'CHANNEL_PUSH_FAILED',
  'SERVER_INVALID_PAYLOAD',
  'SERVER_TARGET_USER_ID_REQUIRED',
  'SERVER_TARGET_DEVICE_ID_REQUIRED',
  'SERVER_ENCRYPTION_REQUIRED',
  'SERVER_SYNC_NOT_ENABLED',
  'SERVER_UNAUTHORIZED',
  'SERVER_NOT_FOUND',
  'SERVER_NOT_JOINED',
  'SERVER_INVALID_ACTION',
  'SERVER_INTERNAL_ERROR',
  'SERVER_DATABASE_ERROR',
  'SERVER_PARTIAL_FAILURE',
  'SERVER_MESSAGE_DELETED',
  'SERVER_EDIT_TIME_EXPIRED',
  'SERVER_NOT_PARTICIPANT',
  'SERVER_ALREADY_PINNED',
  'SERVER_NOT_PINNED',
] as const;

export type E2EErrorCode = (typeof CODES)[number];

/** Every code under its own name: `E2EErrorCode.DECRYPTION_FAILED`. */
export const E2EErrorCode = Object.fromEntries(CODES.map((code) => [code, code])) as { readonly [Code in E2EErrorCode]: Code };

/** The one error of the end-to-end layer. Callers branch on its code, through `getE2EErrorCode`. */
export class E2EError extends Error {
  override readonly name = 'E2EError';

  constructor(
    message: string,
    readonly code?: E2EErrorCode,
    override readonly cause?: Error,
    readonly details?: Record<string, unknown>,
  ) {
    super(message);
  }
}

export function getE2EErrorCode(failure: unknown): E2EErrorCode | undefined {
  if (failure instanceof E2EError) return failure.code;
  if (typeof failure !== 'object' || failure === null) return undefined;
  const { code } = failure as { code?: unknown };
  return CODES.find((known) => known === code);
}

const OWN_KEYS: unknown[] = ['IDENTITY_KEY_NOT_FOUND', 'REGISTRATION_ID_NOT_FOUND'] satisfies E2EErrorCode[];

/** Whether this device had no keys to write with. They may come back. */
export const lacksOwnKeys = (failure: unknown) => OWN_KEYS.includes(getE2EErrorCode(failure));

/** Whether the group message may open later, once its sender's key is here. */
export const isRecoverableGroupDecryptError = (failure: unknown) => getE2EErrorCode(failure)?.startsWith('GROUP_') ?? false;
