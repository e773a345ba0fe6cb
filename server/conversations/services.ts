/*
 * Gathers the services that a conversation's handlers share into one type, so each function can
 * take a single argument and pick from it what it needs. It is a type alone and creates nothing.
 */
import type { Connections } from '../realtime/connections';
import type { Mailbox } from '../realtime/mailbox';
import type { Store } from '../store/store';
import type { AutoDelete } from './auto-delete';
import type { Delivery } from './delivery';
import type { ConversationLog } from './log';
import type { Membership } from './membership';
import type { Reading } from './reading';

/** What the topic of a conversation works with. */
export type ConversationServices = {
  store: Store;
  log: ConversationLog;
  membership: Membership;
  connections: Connections;
  mailbox: Mailbox;
  delivery: Delivery;
  reading: Reading;
  autoDelete: AutoDelete;
};
