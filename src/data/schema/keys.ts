import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, json, key } from './columns';

/** One row, whose id is "local". The private keys live in the system key store. */
export const signalIdentity = sqliteTable('signal_identity', {
  id: key().default('local'),
  registrationId: integer('registration_id').notNull(),
  identityKeyPublic: text('identity_key_public').notNull(),
  /** empty when the person had it, or other keys, before this database */
  createdAt: text('created_at').notNull(),
});

export const signalPrekeys = sqliteTable('signal_prekeys', {
  id: key(),
  prekeyId: integer('prekey_id').notNull().unique(),
  publicKey: text('public_key').notNull(),
  createdAt: text('created_at').notNull(),
  uploadedAt: text('uploaded_at'),
  consumedAt: text('consumed_at'),
});

export const signalSignedPrekey = sqliteTable('signal_signed_prekey', {
  id: key(),
  prekeyId: integer('prekey_id').notNull(),
  publicKey: text('public_key').notNull(),
  signature: text('signature').notNull(),
  createdAt: text('created_at').notNull(),
  expiresAt: text('expires_at'),
});

export const signalSessions = sqliteTable(
  'signal_sessions',
  {
    id: key(),
    recipientUserId: text('recipient_user_id').notNull(),
    recipientDeviceId: text('recipient_device_id').notNull(),
    sessionState: text('session_state').notNull(),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('signal_sessions_recipient_idx').on(t.recipientUserId, t.recipientDeviceId)],
);

export const signalSenderKeys = sqliteTable(
  'signal_sender_keys',
  {
    id: key(),
    conversationId: text('conversation_id').notNull(),
    senderUserId: text('sender_user_id').notNull(),
    senderDeviceId: text('sender_device_id').notNull(),
    senderKeyState: text('sender_key_state').notNull(),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('signal_sender_keys_idx').on(t.conversationId, t.senderUserId, t.senderDeviceId)],
);

export const signalGroupEpochs = sqliteTable(
  'signal_group_epochs',
  {
    id: key(),
    conversationId: text('conversation_id').notNull(),
    epoch: integer('epoch').notNull().default(0),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [uniqueIndex('signal_group_epochs_conv_idx').on(t.conversationId)],
);

/** The members of a group who have the key of one of the person's devices, and so get what it writes there. Whoever comes back has a second time of their own. */
export const signalGroupReaders = sqliteTable(
  'signal_group_readers',
  {
    id: key(),
    conversationId: text('conversation_id').notNull(),
    userId: text('user_id').notNull(),
    /** the time of the first message that they got, in milliseconds */
    since: integer('since').notNull(),
    /** the time of the last one; none while they get all */
    until: integer('until'),
    /** another device of the person, which has said so; none for this one */
    writerDeviceId: text('writer_device_id'),
  },
  (t) => [index('signal_group_readers_conv_idx').on(t.conversationId)],
);

export const signalTrustState = sqliteTable(
  'signal_trust_state',
  {
    id: key(),
    userId: text('user_id').notNull(),
    deviceId: text('device_id').notNull(),
    identityKeyFingerprint: text('identity_key_fingerprint').notNull(),
    trustLevel: text('trust_level').$type<'unverified' | 'verified'>().notNull().default('unverified'),
    firstSeenAt: text('first_seen_at').notNull(),
    verifiedAt: text('verified_at'),
    /** the identity is new, and the person was marked "verified" before */
    needsAgreement: flag('needs_agreement'),
    // Three messages by their ids, which are in the order of writing, or the moments in which they could have been made:
    /** the first one that the device hasn't answered */
    unansweredFrom: text('unanswered_from'),
    /** the latest one that this identity has shown to have read */
    readUntil: text('read_until'),
    /** the latest one that was read before this identity came; it gets none again up to there */
    closedUntil: text('closed_until'),
    /** when this identity took a former one's place, in milliseconds */
    changedAt: integer('changed_at'),
  },
  (t) => [index('signal_trust_state_idx').on(t.userId, t.deviceId)],
);

/** Which devices a person had when the server was last asked, under the person's id. */
export const signalDeviceLists = sqliteTable('signal_device_lists', {
  id: key(),
  askedAt: integer('asked_at').notNull(),
  /** by the decimal text of each device's number, the last time that it wasn't among them: it can't have signed in before that */
  since: json<Record<string, number>>('since').notNull(),
});

/** Group messages kept until the key of their sender arrives. */
export const pendingGroupMessages = sqliteTable('pending_group_messages', {
  id: key(),
  conversationId: text('conversation_id').notNull(),
  senderUserId: text('sender_user_id').notNull(),
  senderDeviceId: text('sender_device_id').notNull(),
  senderKeyId: integer('sender_key_id').notNull(),
  iteration: integer('iteration').notNull(),
  groupEpoch: integer('group_epoch').notNull(),
  ciphertext: text('ciphertext').notNull(),
  signature: text('signature').notNull(),
  payload: json<Record<string, unknown>>('payload').default({}),
  receivedAt: text('received_at').notNull(),
});

export const signalDeviceKeys = sqliteTable(
  'signal_device_keys',
  {
    id: key(),
    userId: text('user_id').notNull(),
    deviceId: text('device_id').notNull(),
    registrationId: integer('registration_id').notNull(),
    identityKeyPublic: text('identity_key_public').notNull(),
    isActive: flag('is_active').default(true),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('signal_device_keys_user_idx').on(t.userId, t.deviceId)],
);

export const signalSignedPrekeys = sqliteTable(
  'signal_signed_prekeys',
  {
    id: key(),
    userId: text('user_id').notNull(),
    deviceId: text('device_id').notNull(),
    prekeyId: integer('prekey_id').notNull(),
    publicKey: text('public_key').notNull(),
    signature: text('signature').notNull(),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('signal_signed_prekeys_user_idx').on(t.userId, t.deviceId)],
);

export type PendingGroupMessage = typeof pendingGroupMessages.$inferSelect;
