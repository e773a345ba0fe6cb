/*
 * Wires the group services together over one database, in the order in which they need each other.
 * One key store serves both the cipher and the membership handler, and one cipher serves both the
 * distribution and that handler.
 */
import type { Database } from '@/data/database';
import { SessionBuilderService } from '../sessions/session-builder';
import { GroupCipherService } from './group-cipher';
import { GroupEpochStore } from './group-epoch-store';
import { GroupMembershipHandler } from './group-membership';
import { KeyDistributionService } from './key-distribution';
import { KeyHolders } from './key-holders';
import { SenderKeyDistributionService } from './sender-key-distribution';
import { SignalSenderKeyStore } from './sender-key-store';

/** What writing and reading in groups needs, and keeping their keys in step with their members. */
export function groupServices(db: Database, userId: string, deviceId: string) {
  const senderKeys = new SignalSenderKeyStore(db);
  const cipher = new GroupCipherService(senderKeys, new GroupEpochStore(db), userId, deviceId);
  const keyHolders = new KeyHolders(db, deviceId);
  // The user and device given here are the ones the distribution signs as sender and leaves out as
  // a target.
  const distribution = new KeyDistributionService(cipher, new SessionBuilderService(db), userId, deviceId, keyHolders);
  const membership = new GroupMembershipHandler(senderKeys, cipher, distribution);
  return { senderKeys, cipher, keyHolders, distribution, membership, receiver: new SenderKeyDistributionService(db) };
}
