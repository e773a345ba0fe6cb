import { and, desc, eq, like, or, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import type { Database, PowerSyncInstance } from '../database';
import { logged, readOr } from '../read-or';
import { type Contact, contacts } from '../schema/people';
import { contactIndex, findContacts, wasAdded } from '../search/contact-search';
import { prepareSearch } from '../search/search-index';
import { timeOrNull, type WithMoments } from '../time-text';
import type { WatchableQuery } from '../watched-query';

const TIMES = ['lastInteractionAt', 'lastSeenAt', 'onlineAt', 'lastSyncedAt'] as const;
type Time = (typeof TIMES)[number];

const ownedBy = (ownerUserId: string) => eq(contacts.ownerUserId, ownerUserId);
/** Everybody whom the owner has added. Strangers whom they have blocked have a row too. */
const addedBy = (ownerUserId: string) => and(ownedBy(ownerUserId), sql.raw(wasAdded('contacts')));

export type NewContact = Partial<WithMoments<Contact, Time | 'createdAt' | 'updatedAt' | 'addedAt'>> &
  Pick<Contact, 'ownerUserId' | 'contactUserId'>;
export type ContactPatch = Partial<WithMoments<Contact, Time>>;

/** The signed-in person's address book. The table is synced: every write here is uploaded too. */
export class ContactRepository {
  constructor(
    private readonly db: Database,
    private readonly powerSync: PowerSyncInstance['powerSync'],
  ) {}

  createContact(contact: NewContact): Promise<Contact> {
    return logged('Failed to create contact:', async () => {
      const now = clock.iso();
      const record = {
        ...contact,
        id: contact.id || newId(),
        createdAt: timeOrNull(contact.createdAt) ?? now,
        updatedAt: timeOrNull(contact.updatedAt) ?? now,
        addedAt: contact.addedAt === null ? null : (timeOrNull(contact.addedAt) ?? now),
        lastInteractionAt: timeOrNull(contact.lastInteractionAt),
        lastSeenAt: timeOrNull(contact.lastSeenAt),
        onlineAt: timeOrNull(contact.onlineAt),
        lastSyncedAt: timeOrNull(contact.lastSyncedAt),
      };
      const [row] = await this.db.insert(contacts).values(record).returning();
      return row as Contact;
    });
  }

  getContactByUserId(ownerUserId: string, contactUserId: string): Promise<Contact | undefined> {
    return readOr(undefined, 'Failed to get contact by user ID:', () =>
      this.first(and(ownedBy(ownerUserId), eq(contacts.contactUserId, contactUserId))),
    );
  }

  /** Whether somebody whom the owner has blocked is a member there. */
  async hasBlockedIn(ownerUserId: string, conversationId: string): Promise<boolean> {
    const sql = `SELECT id FROM contacts WHERE owner_user_id = ? AND is_blocked AND contact_user_id IN
      (SELECT user_id FROM conversation_participants WHERE conversation_id = ? AND status NOT IN ('left', 'deleted')) LIMIT 1`;
    return (await this.powerSync.getOptional(sql, [ownerUserId, conversationId])) !== null;
  }

  /** To be kept current. */
  watchContacts(ownerUserId: string): WatchableQuery<Contact[]> {
    return this.db.select().from(contacts).where(addedBy(ownerUserId));
  }

  /** A contact keeps the names that they have, and gets their current picture. */
  async saveFoundContact({ ownerUserId, contactUserId, avatarUrl, ...person }: NewContact) {
    const isKnown = and(ownedBy(ownerUserId), eq(contacts.contactUserId, contactUserId));
    const known = await this.db.update(contacts).set({ avatarUrl, updatedAt: clock.iso() }).where(isKnown).returning({ id: contacts.id });
    if (!known.length) await this.createContact({ ...person, ownerUserId, contactUserId, avatarUrl });
  }

  updateContact(id: string, patch: ContactPatch): Promise<Contact | undefined> {
    return this.change(id, patch, 'Failed to update contact:');
  }

  async deleteContact(id: string) {
    await logged('Failed to delete contact:', () => this.db.delete(contacts).where(eq(contacts.id, id)));
  }

  getBlockedContacts(ownerUserId: string, limit = 50): Promise<Contact[]> {
    return readOr([], 'Failed to get blocked contacts:', () =>
      this.list(and(ownedBy(ownerUserId), eq(contacts.isBlocked, true)), { limit, newest: contacts.updatedAt }),
    );
  }

  async toggleBlocked(id: string): Promise<Contact | undefined> {
    const contact = await readOr(undefined, 'Failed to toggle blocked:', () => this.first(eq(contacts.id, id)));
    return contact && this.updateContact(id, { isBlocked: !contact.isBlocked, status: contact.isBlocked ? 'active' : 'blocked' });
  }

  /** Somebody whom the person has never added gets a row all the same. It goes with the block, and doesn't make them a contact. */
  blockStranger(person: Pick<NewContact, 'ownerUserId' | 'contactUserId' | 'alias' | 'avatarUrl'>): Promise<Contact> {
    return this.createContact({ ...person, addedAt: null, isBlocked: true, status: 'blocked' });
  }

  /** The index while it is being made, as it is on a new device: a question waits for it. */
  private index: Promise<void> | undefined;

  setupSearch() {
    this.index = logged('Failed to set up contacts search schema and triggers:', () => prepareSearch(this.powerSync, contactIndex()));
    return this.index;
  }

  searchContactsFTS(ownerUserId: string, query: string, limit = 50): Promise<Contact[]> {
    return readOr([], 'Failed to search contacts with FTS:', async () => {
      await this.index;
      return findContacts(this.powerSync, ownerUserId, query, limit);
    });
  }

  private change(id: string, patch: ContactPatch, complaint: string): Promise<Contact | undefined> {
    return readOr(undefined, complaint, async () => {
      const times = Object.fromEntries(
        TIMES.filter((field) => patch[field] !== undefined).map((field) => [field, timeOrNull(patch[field])]),
      );
      const [row] = await this.db
        .update(contacts)
        .set({ ...patch, ...times, updatedAt: clock.iso() } as Partial<Contact>)
        .where(eq(contacts.id, id))
        .returning();
      return row;
    });
  }

  private async first(where: SQL | undefined): Promise<Contact | undefined> {
    const [row] = await this.db.select().from(contacts).where(where).limit(1);
    return row;
  }

  private list(where: SQL | undefined, page: { limit?: number; offset?: number; newest?: SQLiteColumn }) {
    return this.db.query.contacts.findMany({
      where,
      orderBy: desc(page.newest ?? contacts.lastInteractionAt),
      limit: page.limit,
      offset: page.offset,
    });
  }

  // From here on: offered, but not called yet.

  /** @public */
  getContact(id: string): Promise<Contact | undefined> {
    return readOr(undefined, 'Failed to get contact:', () => this.first(eq(contacts.id, id)));
  }

  /** @public */
  getContactsForOwner(ownerUserId: string, limit = 50, offset = 0): Promise<Contact[]> {
    return readOr([], 'Failed to get contacts for owner:', () => this.list(addedBy(ownerUserId), { limit, offset }));
  }

  /** @public */
  getFavoriteContacts(ownerUserId: string, limit = 50): Promise<Contact[]> {
    return readOr([], 'Failed to get favorite contacts:', () =>
      this.list(and(addedBy(ownerUserId), eq(contacts.isFavorite, true)), { limit }),
    );
  }

  /** @public */
  getOnlineContacts(ownerUserId: string): Promise<Contact[]> {
    return readOr([], 'Failed to get online contacts:', () =>
      this.list(and(addedBy(ownerUserId), eq(contacts.isOnline, true)), { newest: contacts.onlineAt }),
    );
  }

  /** @public */
  getContactsByStatus(ownerUserId: string, status: NonNullable<Contact['status']>, limit = 50): Promise<Contact[]> {
    return readOr([], 'Failed to get contacts by status:', () =>
      this.list(and(ownedBy(ownerUserId), eq(contacts.status, status)), { limit }),
    );
  }

  /** Finds the text anywhere in a name or the address; "_" and "%" in it stand for any character and any text. @public */
  searchContacts(ownerUserId: string, query: string, limit = 50): Promise<Contact[]> {
    const fields = [contacts.alias, contacts.firstName, contacts.lastName, contacts.email, contacts.customNickname];
    const matches = or(...fields.map((field) => like(field, `%${query}%`)));
    return readOr([], 'Failed to search contacts:', () => this.list(and(addedBy(ownerUserId), matches), { limit }));
  }

  /** @public */
  getRecentContacts(ownerUserId: string, limit = 20): Promise<Contact[]> {
    return readOr([], 'Failed to get recent contacts:', () => this.list(addedBy(ownerUserId), { limit }));
  }

  /** @public */
  async toggleFavorite(id: string): Promise<Contact | undefined> {
    const contact = await readOr(undefined, 'Failed to toggle favorite:', () => this.first(eq(contacts.id, id)));
    return contact && this.updateContact(id, { isFavorite: !contact.isFavorite });
  }

  /** @public */
  updatePresence(id: string, isOnline: boolean, chatStatus?: string): Promise<Contact | undefined> {
    const time = isOnline ? 'onlineAt' : 'lastSeenAt';
    const presence = { isOnline, chatStatus: chatStatus || (isOnline ? 'online' : 'offline'), [time]: clock.iso() };
    return this.change(id, presence, 'Failed to update presence:');
  }

  /** @public */
  updateLastInteraction(id: string): Promise<Contact | undefined> {
    return this.change(id, { lastInteractionAt: clock.iso() }, 'Failed to update last interaction:');
  }

  /** @public */
  getContactCount(ownerUserId: string): Promise<number> {
    return readOr(0, 'Failed to get contact count:', () => this.db.$count(contacts, addedBy(ownerUserId)));
  }
}
