import { relations } from 'drizzle-orm';
import { conversationParticipants, conversationRoles, conversations, rolePermissions } from './conversations';
import { messageLinks, messageMedia, messageReactions, messageReadReceipts, messages } from './messages';
import { contacts } from './people';

export const messagesRelations = relations(messages, ({ one, many }) => ({
  conversation: one(conversations, { fields: [messages.conversationId], references: [conversations.id] }),
  sender: one(contacts, { fields: [messages.senderId], references: [contacts.contactUserId] }),
  repliedToMessage: one(messages, {
    fields: [messages.replyToMessageId],
    references: [messages.id],
    relationName: 'message_replies',
  }),
  replies: many(messages, { relationName: 'message_replies' }),
  readReceipts: many(messageReadReceipts),
  reactions: many(messageReactions),
  media: many(messageMedia),
  links: many(messageLinks),
}));

export const messageReadReceiptsRelations = relations(messageReadReceipts, ({ one }) => ({
  message: one(messages, { fields: [messageReadReceipts.messageId], references: [messages.id] }),
  readByContact: one(contacts, { fields: [messageReadReceipts.userId], references: [contacts.contactUserId] }),
}));

export const messageReactionsRelations = relations(messageReactions, ({ one }) => ({
  message: one(messages, { fields: [messageReactions.messageId], references: [messages.id] }),
  contact: one(contacts, { fields: [messageReactions.userId], references: [contacts.contactUserId] }),
}));

export const messageMediaRelations = relations(messageMedia, ({ one }) => ({
  message: one(messages, { fields: [messageMedia.messageId], references: [messages.id] }),
}));

export const messageLinksRelations = relations(messageLinks, ({ one }) => ({
  message: one(messages, { fields: [messageLinks.messageId], references: [messages.id] }),
}));

export const conversationsRelations = relations(conversations, ({ one, many }) => ({
  messages: many(messages),
  participants: many(conversationParticipants),
  roles: many(conversationRoles),
  lastMessage: one(messages, { fields: [conversations.lastMessageId], references: [messages.id] }),
}));

export const conversationParticipantsRelations = relations(conversationParticipants, ({ one }) => ({
  conversation: one(conversations, { fields: [conversationParticipants.conversationId], references: [conversations.id] }),
  contact: one(contacts, { fields: [conversationParticipants.userId], references: [contacts.contactUserId] }),
  conversationRole: one(conversationRoles, { fields: [conversationParticipants.roleId], references: [conversationRoles.id] }),
}));

export const conversationRolesRelations = relations(conversationRoles, ({ one, many }) => ({
  conversation: one(conversations, { fields: [conversationRoles.conversationId], references: [conversations.id] }),
  permissions: many(rolePermissions),
  participants: many(conversationParticipants),
}));

export const rolePermissionsRelations = relations(rolePermissions, ({ one }) => ({
  conversationRole: one(conversationRoles, { fields: [rolePermissions.conversationRoleId], references: [conversationRoles.id] }),
}));

export const contactsRelations = relations(contacts, ({ many }) => ({
  participations: many(conversationParticipants),
  sentMessages: many(messages),
  readReceipts: many(messageReadReceipts),
  reactions: many(messageReactions),
}));
