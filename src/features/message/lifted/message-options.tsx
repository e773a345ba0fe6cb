import type { RefObject } from 'react';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { isEditable, startEdit } from '@/chat/editing';
import { mayPin } from '@/chat/group-rights';
import { isOut, onlyReads, ownPlace } from '@/chat/may-write';
import { withoutMarkup } from '@/chat/mentions';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import { startReply } from '@/chat/reply-context';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { useMessageService } from '@/messaging/use-message-service';
import { navigationRef } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { alerts } from '@/platform/system/alerts';
import { copyText } from '@/platform/system/clipboard';
import { iconPaths, marks } from '@/ui/components/icons/drawings';
import { GLYPHS } from '@/ui/design';

/** All that an action may need. */
export type MessageActionContext = {
  message: ChatMessage;
  conversation: ChatConversation;
  userId: string;
  store: ChatStoreApi;
  service: ReturnType<typeof useMessageService>;
  /** what the person has marked of it, and around it */
  marked?: string;
  /** A ref: the composer may be mounted only after the action, as when a search closes. */
  composer?: RefObject<MessageInputHandle | null>;
};

export type MessageOption = {
  text: string;
  /** the outline of a drawing, or a sign of the icon font */
  icon: { path: string } | { glyph: string };
  /** missing: always */
  isOffered?: (context: MessageActionContext) => boolean;
  action: (context: MessageActionContext) => unknown;
};

/** A closing menu gives the focus back to where it was. The composer takes it after that. */
const AFTER_MENU_MS = 250;
const openKeyboard = ({ composer }: MessageActionContext) => setTimeout(() => composer?.current?.keyboardOpen(), AFTER_MENU_MS);

const isReadable = ({ message }: MessageActionContext) => message.type !== 'unknown';

/** What can be done with a message, for finger, mouse and keyboard alike. */
const OPTIONS: MessageOption[] = [
  {
    text: 'Copy',
    icon: { path: marks.copy },
    // Of anything else nothing would be copied, and what was copied before would be lost.
    isOffered: (context) => isReadable(context) && Boolean(context.message.content?.trim()),
    action: ({ message, marked }) => copyText(marked || withoutMarkup(message.content ?? '')),
  },
  {
    text: 'Reply',
    icon: { path: marks.reply },
    isOffered: ({ conversation, userId }) => !onlyReads(conversation, userId),
    action: reply,
  },
  {
    text: 'Unpin',
    icon: { glyph: GLYPHS.unpin.char },
    isOffered: ({ message, conversation, userId }) => Boolean(message.isPinned) && mayPin(conversation, userId),
    action: ({ service, message }) => service.unpinMessage(message.id),
  },
  {
    text: 'Pin',
    icon: { glyph: GLYPHS.pin.char },
    isOffered: ({ message, conversation, userId }) => !message.isPinned && mayPin(conversation, userId),
    action: ({ service, message }) => service.pinMessage(message.id),
  },
  {
    text: 'Edit',
    icon: { path: iconPaths.editModal },
    isOffered: ({ message, conversation, userId }) => isEditable(message, userId) && !onlyReads(conversation, userId),
    action: edit,
  },
  {
    text: 'Forward',
    icon: { path: marks.forward },
    isOffered: isReadable,
    action: ({ message: { id, conversationId } }) => navigationRef.navigate(ROUTES.FORWARD, { conversationId, messageId: id }),
  },
  { text: 'Delete', icon: { path: iconPaths.delete }, action: askToDelete },
];

const REMOVE: MessageOption = {
  text: 'Remove',
  icon: { path: iconPaths.delete },
  action: ({ service, message }) => service.removeMessage(message),
};

/** What is offered now: a text soon becomes too old to be corrected. */
export const MessageOptionsData = (context: MessageActionContext): MessageOption[] =>
  context.message.deletedAt ? [REMOVE] : OPTIONS.filter(({ isOffered }) => isOffered?.(context) ?? true);

function reply(context: MessageActionContext) {
  const { message, conversation, store } = context;
  startReply(store, message, conversation);
  openKeyboard(context);
}

function edit(context: MessageActionContext) {
  startEdit(context.store, context.message.conversationId, context.message);
  openKeyboard(context);
}

function askToDelete({ message, conversation, userId, service }: MessageActionContext) {
  const remove = (isForAll: boolean) => () => void service.deleteMessage(message.id, isForAll);
  const isForOthers = message.senderId === userId && !isOut(conversation, ownPlace(conversation, userId));
  alerts.show(
    'Delete Message',
    isForOthers ? 'Choose delete option' : 'This will delete the message only for you',
    [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Delete for me', style: isForOthers ? 'default' : 'destructive', onPress: remove(false) },
      ...(isForOthers ? [{ text: 'Delete for everyone', style: 'destructive' as const, onPress: remove(true) }] : []),
    ],
    { isOptional: true },
  );
}
