/** What the encryption of messages offers to the rest of the client, in one place. */
export { SIGNAL_CONFIG, SIGNAL_KEYCHAIN, SIGNAL_MESSAGE_TYPE } from '@/crypto/constants';
export { E2EError, E2EErrorCode, getE2EErrorCode, isRecoverableGroupDecryptError } from '@/crypto/e2e-error';
export { GroupEpochStore } from '@/crypto/group-epoch-store';
export { SignalIdentityKeyStore } from '@/crypto/identity-key-store';
export { isEncryptedPayload, isOwnSentMessageSync, messageToPlaintext } from '@/crypto/payload-codec';
export { PendingGroupMessageStore } from '@/crypto/pending-group-messages';
export { SignalPreKeyStore, SignalSignedPreKeyStore } from '@/crypto/prekey-store';
export { SignalSenderKeyStore } from '@/crypto/sender-key-store';
export { SignalSessionStore } from '@/crypto/session-store';
export { KeyBackupService } from './key-backup-service';
export { KeyIntegrityStatus, KeyRecoveryService } from './key-recovery-service';
export { clearAllE2EKeys, hasLegacyKeys } from './key-reset';
