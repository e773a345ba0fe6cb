/** All that the encryption of messages offers, for code that wants it from one place. The client's own files import the single parts. */
export { SIGNAL_CONFIG, SIGNAL_KEYCHAIN, SIGNAL_MESSAGE_TYPE } from '@/crypto/constants';
export { E2EError, E2EErrorCode, getE2EErrorCode, isRecoverableGroupDecryptError } from '@/crypto/e2e-error';
export { GroupEpochStore } from '@/crypto/groups/group-epoch-store';
export { PendingGroupMessageStore } from '@/crypto/groups/pending-group-messages';
export { SignalSenderKeyStore } from '@/crypto/groups/sender-key-store';
export { SignalIdentityKeyStore } from '@/crypto/keys/identity-key-store';
export { SignalPreKeyStore, SignalSignedPreKeyStore } from '@/crypto/keys/prekey-store';
export { isEncryptedPayload, isOwnSentMessageSync, messageToPlaintext } from '@/crypto/payload-codec';
export { SignalSessionStore } from '@/crypto/sessions/session-store';
export { KeyBackupService } from './key-backup-service';
export { KeyIntegrityStatus, KeyRecoveryService } from './key-recovery-service';
export { clearAllE2EKeys, hasLegacyKeys } from './key-reset';
