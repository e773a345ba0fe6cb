import { DrizzleAppSchema } from '@powersync/drizzle-driver';
import * as conversationTables from './conversations';
import * as keyTables from './keys';
import * as messageTables from './messages';
import * as peopleTables from './people';
import * as relations from './relations';

/** The part before the first dot decides whether a backup can be restored. */
export const SCHEMA_VERSION = '1.18.0';

/** Every table and relation, for the typed query layer. */
export const tables = { ...conversationTables, ...peopleTables, ...messageTables, ...keyTables, ...relations };

const local = <Table>(tableDefinition: Table) => ({ tableDefinition, options: { localOnly: true } });

/**
 * The tables as the sync client keeps them. Local-only ones are neither filled by the server nor uploaded.
 * A local-only table that is missing here at one single opening loses its rows for good.
 */
export const AppSchema = new DrizzleAppSchema({
  conversations: conversationTables.conversations,
  conversationParticipants: conversationTables.conversationParticipants,
  conversationRoles: conversationTables.conversationRoles,
  rolePermissions: conversationTables.rolePermissions,
  contacts: peopleTables.contacts,
  devices: peopleTables.devices,
  messageReadReceipts: messageTables.messageReadReceipts,
  messageReactions: messageTables.messageReactions,
  signalDeviceKeys: keyTables.signalDeviceKeys,
  signalSignedPrekeys: keyTables.signalSignedPrekeys,
  chatsForTwo: local(conversationTables.chatsForTwo),
  messages: local(messageTables.messages),
  messageMedia: local(messageTables.messageMedia),
  messageLinks: local(messageTables.messageLinks),
  deletedMessages: local(messageTables.deletedMessages),
  clearedChats: local(messageTables.clearedChats),
  takenBack: local(messageTables.takenBack),
  messageChanges: local(messageTables.messageChanges),
  passedOver: local(messageTables.passedOver),
  missingMessages: local(messageTables.missingMessages),
  earlyChanges: local(messageTables.earlyChanges),
  signalIdentity: local(keyTables.signalIdentity),
  signalPrekeys: local(keyTables.signalPrekeys),
  signalSignedPrekey: local(keyTables.signalSignedPrekey),
  signalSessions: local(keyTables.signalSessions),
  signalSenderKeys: local(keyTables.signalSenderKeys),
  signalGroupEpochs: local(keyTables.signalGroupEpochs),
  signalGroupReaders: local(keyTables.signalGroupReaders),
  signalTrustState: local(keyTables.signalTrustState),
  signalDeviceLists: local(keyTables.signalDeviceLists),
  pendingGroupMessages: local(keyTables.pendingGroupMessages),
});
