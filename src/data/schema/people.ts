import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { flag, key } from './columns';

export const contacts = sqliteTable(
  'contacts',
  {
    id: key(),
    ownerUserId: text('owner_user_id').notNull(),
    contactUserId: text('contact_user_id').notNull(),
    status: text('status').$type<'active' | 'blocked'>().default('active'),
    customNickname: text('custom_nickname'),
    isFavorite: flag('is_favorite').default(false),
    lastInteractionAt: text('last_interaction_at'),
    addedAt: text('added_at'),
    alias: text('alias'),
    firstName: text('first_name'),
    lastName: text('last_name'),
    avatarUrl: text('avatar_url'),
    email: text('email'),
    accessRole: text('access_role'),
    chatStatus: text('chat_status').default('offline'),
    isOnline: flag('is_online').default(false),
    lastSeenAt: text('last_seen_at'),
    onlineAt: text('online_at'),
    isBlocked: flag('is_blocked').default(false),
    lastSyncedAt: text('last_synced_at'),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('contacts_contact_user_idx').on(t.contactUserId)],
);

export const devices = sqliteTable(
  'devices',
  {
    id: key(),
    userId: text('user_id').notNull(),
    deviceId: text('device_id').notNull(),
    deviceModel: text('device_model'),
    deviceName: text('device_name'),
    status: text('status').default('active'),
    voipToken: text('voip_token'),
    voipPlatform: text('voip_platform'),
    voipTokenUpdatedAt: text('voip_token_updated_at'),
    lastSeenAt: text('last_seen_at'),
    lastOnlineAt: text('last_online_at'),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('devices_user_idx').on(t.userId)],
);

export type Contact = typeof contacts.$inferSelect;
export type Device = typeof devices.$inferSelect;
