/*
 * Describes how conversations, their participants, the chats for two, and roles with their
 * permissions are stored, and derives the row types from these tables. Rows point to one another
 * by ids in plain text columns without foreign keys, so SQLite neither checks that the other row
 * exists nor removes dependants along with it. Whoever deletes a conversation or role has to see
 * to its dependent rows. Times declared as text have no default, so the writer supplies them.
 */
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { flag, key } from './columns';

/**
 * Binds the compiler only: the column is plain text without a check, so a stored row can hold
 * another word.
 */
export type ConversationType = 'direct' | 'group' | 'channel' | 'broadcast';

/**
 * Most settings have a default but may still be null. A default stands in for an absent field, not
 * for a null: when `rowCodec` completes a record, a missing `canSendPhotos` becomes true, while an
 * explicit null stays null. It also puts null for a missing `createdBy` or `createdAt`, as these
 * have no default to fall back on.
 */
export const conversations = sqliteTable(
  'conversations',
  {
    id: key(),
    type: text('type').$type<ConversationType>().notNull().default('direct'),
    name: text('name'),
    description: text('description'),
    avatar: text('avatar'),
    createdBy: text('created_by').notNull(),
    isPrivate: flag('is_private').default(false),
    isEncrypted: flag('is_encrypted').default(false),
    encryptionEnabledAt: text('encryption_enabled_at'),
    messageSyncEnabled: flag('message_sync_enabled').default(false),
    retentionPeriod: integer('retention_period'),
    canEditGroupSettings: flag('can_edit_group_settings').default(false),
    canSendMessages: flag('can_send_messages').default(true),
    canAddMembers: flag('can_add_members').default(true),
    canUseInviteLink: flag('can_use_invite_link').default(true),
    canSendMedia: flag('can_send_media').default(true),
    canSendPhotos: flag('can_send_photos').default(true),
    canSendStickersGifs: flag('can_send_stickers_gifs').default(true),
    canSendMusic: flag('can_send_music').default(true),
    canSendFiles: flag('can_send_files').default(true),
    canSendVoiceMessages: flag('can_send_voice_messages').default(true),
    canSendVideoMessages: flag('can_send_video_messages').default(true),
    canEmbedLinks: flag('can_embed_links').default(true),
    canSendPolls: flag('can_send_polls').default(true),
    canPinMessages: flag('can_pin_messages').default(false),
    canCreateTopics: flag('can_create_topics').default(false),
    requireAdminApproval: flag('require_admin_approval').default(false),
    restrictSavingContent: flag('restrict_saving_content').default(false),
    hideMembers: flag('hide_members').default(false),
    slowModeInterval: integer('slow_mode_interval'),
    autoDeleteMessages: integer('auto_delete_messages'),
    totalMessages: integer('total_messages').default(0),
    lastMessageId: text('last_message_id'),
    directParticipantsKey: text('direct_participants_key'),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('conversations_last_message_idx').on(t.lastMessageId)],
);

/**
 * One person's place in one conversation, with their own view of it and their rights there. Of the
 * rights, only inviting by link is on by default. The second index starts with the user, so it
 * serves a search for all conversations of a person as well as one for a person in a given
 * conversation. Neither index is unique, so the table itself doesn't refuse a second row for the
 * same pair.
 */
export const conversationParticipants = sqliteTable(
  'conversation_participants',
  {
    id: key(),
    conversationId: text('conversation_id').notNull(),
    userId: text('user_id').notNull(),
    roleId: text('role_id'),
    status: text('status').$type<'active' | 'pending' | 'left' | 'deleted'>().default('active'),
    lastReadAt: text('last_read_at'),
    isArchived: flag('is_archived').default(false),
    isMuted: flag('is_muted').default(false),
    isPinned: flag('is_pinned').default(false),
    mutedUntil: text('muted_until'),
    joinedAt: text('joined_at'),
    canChangeGroupInfo: flag('can_change_group_info').default(false),
    canDeleteMessages: flag('can_delete_messages').default(false),
    canBanUsers: flag('can_ban_users').default(false),
    canInviteUsersViaLink: flag('can_invite_users_via_link').default(true),
    canPinMessages: flag('can_pin_messages').default(false),
    canManageTopics: flag('can_manage_topics').default(false),
    canManageVideoChats: flag('can_manage_video_chats').default(false),
    canAddNewAdmins: flag('can_add_new_admins').default(false),
    userAlias: text('user_alias'),
    userAvatar: text('user_avatar'),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('participants_conversation_idx').on(t.conversationId), index('participants_user_idx').on(t.userId, t.conversationId)],
);

/** To whom this device writes in a chat for two, under the chat's id. */
export const chatsForTwo = sqliteTable('chats_for_two', {
  id: key(),
  friendId: text('friend_id').notNull(),
  /** nothing encrypted was written there yet */
  isClear: flag('is_clear').default(false),
});

/**
 * Roles belong to a single conversation, and a participant refers to one through `roleId`, which
 * may be null.
 */
export const conversationRoles = sqliteTable(
  'conversation_roles',
  {
    id: key(),
    conversationId: text('conversation_id').notNull(),
    name: text('name').notNull(),
    color: text('color').default('#FF6B30'),
    displaySeparately: flag('display_separately').default(false),
    allowMention: flag('allow_mention').default(true),
    priority: integer('priority').default(0),
    isSystemRole: flag('is_system_role').default(false),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('roles_conversation_idx').on(t.conversationId)],
);

/**
 * Holds one permission per row, so a new kind needs no new column. Without a given value it is
 * false. The conversation's id is repeated beside the role's, and nothing here keeps the two in
 * agreement: a writer has to take both from the same role.
 */
export const rolePermissions = sqliteTable(
  'role_permissions',
  {
    id: key(),
    conversationRoleId: text('conversation_role_id').notNull(),
    conversationId: text('conversation_id').notNull(),
    permissionType: text('permission_type').notNull(),
    permissionValue: flag('permission_value').default(false),
    permissionCategory: text('permission_category').default('general'),
    description: text('description'),
    createdAt: text('created_at').notNull(),
    updatedAt: text('updated_at').notNull(),
  },
  (t) => [index('permissions_role_idx').on(t.conversationRoleId)],
);

/**
 * A column without `notNull` is nullable here even if it has a default, so `isPrivate` is `boolean
 * | null` and readers have to allow for null.
 */
export type Conversation = typeof conversations.$inferSelect;
/** What a conversation says yes or no to. */
export type ConversationFlag = {
  /**
   * Fields that fit `boolean | null` keep their name and the others become never, which drops out
   * of the final union. `isMuted` isn't a field here, `hideMembers` stays, and `name` goes because
   * it may be a string. A new flag column joins by itself.
   */
  [Name in keyof Conversation]-?: Conversation[Name] extends boolean | null ? Name : never;
}[keyof Conversation];
export type ConversationParticipant = typeof conversationParticipants.$inferSelect;
export type ConversationRole = typeof conversationRoles.$inferSelect;
export type RolePermission = typeof rolePermissions.$inferSelect;
