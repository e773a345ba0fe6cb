import type { Database } from '@/data/database';
import { SessionBuilderService } from '../sessions/session-builder';
import { GroupCipherService } from './group-cipher';
import { GroupEpochStore } from './group-epoch-store';
import { GroupMembershipHandler } from './group-membership';
import { GroupReaders } from './group-readers';
import { KeyDistributionService } from './key-distribution';
import { SenderKeyDistributionService } from './sender-key-distribution';
import { SignalSenderKeyStore } from './sender-key-store';

/** What writing and reading in groups needs, and keeping their keys in step with their members. */
export function groupServices(db: Database, userId: string, deviceId: string) {
  const senderKeys = new SignalSenderKeyStore(db);
  const cipher = new GroupCipherService(senderKeys, new GroupEpochStore(db), userId, deviceId);
  const readers = new GroupReaders(db, deviceId);
  const distribution = new KeyDistributionService(cipher, new SessionBuilderService(db), userId, deviceId, readers);
  const membership = new GroupMembershipHandler(senderKeys, cipher, distribution);
  return { senderKeys, cipher, readers, distribution, membership, receiver: new SenderKeyDistributionService(db) };
}
