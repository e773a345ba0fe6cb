import { and, desc, eq, lt, ne, type SQL, sql } from 'drizzle-orm';
import type { SQLiteUpdateSetSource } from 'drizzle-orm/sqlite-core';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import type { Database, PowerSyncInstance } from '../database';
import { oneOf } from '../one-of';
import { logged, readOr } from '../read-or';
import {
  type Conversation,
  type ConversationParticipant,
  type ConversationRole,
  conversationParticipants,
  conversations,
} from '../schema/conversations';
import type { Message } from '../schema/messages';
import type { Contact } from '../schema/people';
import { type ConversationHit, conversationIndex, findConversations, findParticipants } from '../search/conversation-search';
import { prepareSearch } from '../search/search-index';
import { type Moment, timeOrNull, type WithMoments } from '../time-text';
import type { WatchableQuery } from '../watched-query';

export type ParticipantWithRelations = ConversationParticipant & { contact: Contact | null; conversationRole: ConversationRole | null };
export type ConversationWithRelations = Conversation & { participants: ParticipantWithRelations[]; lastMessage: Message | null };

export type NewConversation = Partial<WithMoments<Conversation, 'createdAt' | 'updatedAt'>> & Pick<Conversation, 'createdBy'>;
export type NewParticipant = Partial<WithMoments<ConversationParticipant, 'lastReadAt'>> &
  Pick<ConversationParticipant, 'conversationId' | 'userId'>;
type ParticipantPatch = SQLiteUpdateSetSource<typeof conversationParticipants>;

const relations = { participants: { with: { contact: true, conversationRole: true } }, lastMessage: true } as const;

const conversationRow = (given: NewConversation, now = clock.iso()) => ({
  ...given,
  id: given.id || newId(),
  createdAt: timeOrNull(given.createdAt) ?? now,
  updatedAt: timeOrNull(given.updatedAt) ?? now,
  lastMessageId: given.lastMessageId ?? null,
});

const participantRow = (given: NewParticipant, now = clock.iso()) => ({
  ...given,
  id: newId(),
  joinedAt: now,
  createdAt: now,
  updatedAt: now,
  lastReadAt: timeOrNull(given.lastReadAt),
});

const member = (conversationId: string, userId: string) =>
  and(eq(conversationParticipants.conversationId, conversationId), eq(conversationParticipants.userId, userId));

/** Whoever turns a request down has never joined. That tells it from what somebody has left until the server takes it away. */
const statusPatch = (status: ConversationParticipant['status']) => ({
  status,
  joinedAt: sql`CASE WHEN ${conversationParticipants.status} = 'pending' AND ${status} = 'left' THEN NULL ELSE joined_at END`,
});

const hasMember = (userId: string) =>
  sql`${conversations.id} in (select conversation_id from conversation_participants where user_id = ${userId})`;

const isMember = (userId: string) =>
  sql`${conversations.id} in (select conversation_id from conversation_participants where user_id = ${userId} and status = 'active')`;

/** Conversations and who takes part in them. Both tables are synced: every write here is uploaded too. */
export class ConversationRepository {
  constructor(
    private readonly db: Database,
    private readonly powerSync: PowerSyncInstance['powerSync'],
  ) {}

  getConversationsForUser(userId: string): Promise<ConversationWithRelations[]> {
    return readOr([], 'Failed to get conversations for user:', () => this.list(hasMember(userId)));
  }

  /** The ids of messages grow with time, so the conversation with the newest message comes first. */
  getConversationsPaginated(limit = 20, offset = 0): Promise<ConversationWithRelations[]> {
    return readOr([], 'Failed to get paginated conversations:', () => this.list(undefined, limit, offset));
  }

  /** The groups that one user is or was in, or that both are in now. */
  getSharedConversationsPaginated(
    userId: string,
    otherUserId: string | null = null,
    limit = 20,
    offset = 0,
  ): Promise<ConversationWithRelations[]> {
    const both = otherUserId ? and(isMember(userId), isMember(otherUserId)) : hasMember(userId);
    const shared = and(ne(conversations.type, 'direct'), both);
    return readOr([], 'Failed to get shared conversations:', () => this.list(shared, limit, offset));
  }

  getConversation(id: string): Promise<ConversationWithRelations | undefined> {
    return readOr(undefined, 'Failed to get conversation:', () => this.find(id));
  }

  /** The same, to be kept current; null when there is none. */
  watchConversation(id: string): WatchableQuery<ConversationWithRelations | null> {
    const query = this.find(id);
    return {
      // Names the tables whose changes count; it is never run. Putting the real one together takes longer than reading the rows.
      toSQL: () => ({ sql: 'SELECT * FROM conversations, conversation_participants, contacts, conversation_roles, messages', params: [] }),
      execute: async () => (await query) ?? null,
    };
  }

  updateConversation(id: string, patch: Partial<Conversation>): Promise<Conversation | undefined> {
    return readOr(undefined, 'Failed to update conversation:', async () => {
      const [row] = await this.db
        .update(conversations)
        .set({ ...patch, updatedAt: clock.iso() })
        .where(eq(conversations.id, id))
        .returning();
      return row;
    });
  }

  getParticipant(conversationId: string, userId: string): Promise<ConversationParticipant | undefined> {
    return readOr(undefined, 'Failed to get participant:', async () => {
      const [row] = await this.db.select().from(conversationParticipants).where(member(conversationId, userId)).limit(1);
      return row;
    });
  }

  /** Gives whether the device has the row. */
  async updateParticipantStatus(participantId: string, status: ConversationParticipant['status']): Promise<boolean> {
    const one = eq(conversationParticipants.id, participantId);
    return (await logged('Failed to update participant status:', () => this.change(one, statusPatch(status)))).length > 0;
  }

  /** Gives whether the device has the row. Without an end the mute lasts. */
  async setMute(participantId: string, mute: Pick<ConversationParticipant, 'isMuted' | 'mutedUntil'>): Promise<boolean> {
    return (await this.change(eq(conversationParticipants.id, participantId), mute)).length > 0;
  }

  /** Marks every participant's row; the conversation itself stays. */
  async deleteConversation(conversationId: string) {
    const everyone = eq(conversationParticipants.conversationId, conversationId);
    await logged('Failed to delete conversation:', () => this.change(everyone, { status: 'deleted' }));
  }

  async setPinned(userId: string, conversationIds: string[], isPinned: boolean) {
    await logged('Failed to set pinned status for conversations:', () => this.changeOwn(userId, conversationIds, { isPinned }));
  }

  async setArchived(userId: string, conversationIds: string[], isArchived: boolean) {
    await logged('Failed to set archived status for conversations:', () => this.changeOwn(userId, conversationIds, { isArchived }));
  }

  /** The index while it is being made, as it is on a new device: a question waits for it. */
  private index: Promise<void> | undefined;

  setupSearch() {
    this.index = logged('Failed to set up conversations search schema and triggers:', () =>
      prepareSearch(this.powerSync, conversationIndex()),
    );
    return this.index;
  }

  /** Finds the conversations of the user by their names, their participants and what contacts are called. */
  searchConversations(query: string, userId: string, limit = 20, isArchiveOnly = false): Promise<ConversationHit[]> {
    return readOr([], 'Failed to search conversations:', async () => {
      await this.index;
      return findConversations(this.powerSync, { query, userId, limit, isArchiveOnly });
    });
  }

  /** Members who left are found too. */
  searchConversationParticipants(conversationId: string, query: string, limit = 10): Promise<ConversationParticipant[]> {
    return readOr([], 'Failed to search conversation participants:', () => findParticipants(this.powerSync, conversationId, query, limit));
  }

  private find(id: string) {
    return this.db.query.conversations.findFirst({ where: eq(conversations.id, id), with: relations });
  }

  private list(where: SQL | undefined, limit?: number, offset?: number) {
    return this.db.query.conversations.findMany({ where, with: relations, orderBy: desc(conversations.lastMessageId), limit, offset });
  }

  private changeOwn(userId: string, conversationIds: string[], patch: ParticipantPatch) {
    return this.change(
      and(eq(conversationParticipants.userId, userId), oneOf(conversationParticipants.conversationId, conversationIds)),
      patch,
    );
  }

  private async change(where: SQL | undefined, patch: ParticipantPatch) {
    return this.db
      .update(conversationParticipants)
      .set({ ...patch, updatedAt: clock.iso() })
      .where(where)
      .returning({ id: conversationParticipants.id });
  }

  // From here on: offered, but not called yet.

  /** @public */
  createConversation(conversation: NewConversation): Promise<Conversation> {
    return logged('Failed to create conversation:', async () => {
      const [row] = await this.db.insert(conversations).values(conversationRow(conversation)).returning();
      return row as Conversation;
    });
  }

  /** @public */
  addParticipant(participant: NewParticipant): Promise<ConversationParticipant> {
    return logged('Failed to add participant:', async () => {
      const [row] = await this.db.insert(conversationParticipants).values(participantRow(participant)).returning();
      return row as ConversationParticipant;
    });
  }

  /** @public */
  createConversationWithParticipants(
    given: NewConversation,
    userIds: string[],
  ): Promise<{ conversation: Conversation; participants: ConversationParticipant[] }> {
    return this.db.transaction(async (tx) => {
      const now = clock.iso();
      const [conversation] = await tx.insert(conversations).values(conversationRow(given, now)).returning();
      const { id: conversationId } = conversation as Conversation;
      const rows = userIds.map((userId) => participantRow({ conversationId, userId, status: 'active' }, now));
      const participants: ConversationParticipant[] = [];
      for (const row of rows) participants.push(...(await tx.insert(conversationParticipants).values(row).returning()));
      return { conversation: conversation as Conversation, participants };
    });
  }

  /** Who left is none any more. @public */
  isParticipant(conversationId: string, userId: string): Promise<boolean> {
    return readOr(false, 'Failed to check participation:', async () => {
      const active = and(member(conversationId, userId), eq(conversationParticipants.status, 'active'));
      return (await this.db.select({ id: conversationParticipants.id }).from(conversationParticipants).where(active).limit(1)).length > 0;
    });
  }

  /** An earlier time changes nothing; none begins anew. @public */
  async updateLastRead(conversationId: string, userId: string, lastReadAt?: Moment | null) {
    const time = timeOrNull(lastReadAt);
    const isLater = time ? sql`coalesce(${conversationParticipants.lastReadAt}, '') < ${time}` : undefined;
    await logged('Failed to update last read:', () => this.change(and(member(conversationId, userId), isLater), { lastReadAt: time }));
  }

  /** @public */
  async leaveConversation(conversationId: string, userId: string) {
    await logged('Failed to leave conversation:', () => this.change(member(conversationId, userId), statusPatch('left')));
  }

  /** Until it is ended by hand. @public */
  async muteConversation(userId: string, conversationIds: string[]) {
    await logged('Failed to mute conversations:', () => this.changeOwn(userId, conversationIds, { isMuted: true, mutedUntil: null }));
  }

  /** Gives the number of mutes that had run out. @public */
  clearExpiredMutes(): Promise<number> {
    return logged('Failed to clear expired mutes:', async () => {
      const expired = and(
        eq(conversationParticipants.isMuted, true),
        lt(conversationParticipants.mutedUntil, new Date(clock.shared()).toISOString()),
      );
      return (await this.change(expired, { isMuted: false, mutedUntil: null })).length;
    });
  }
}
