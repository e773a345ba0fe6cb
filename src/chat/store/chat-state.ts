import type { Channel } from 'phoenix';
import type { ConversationFlag } from '@/data/schema/conversations';
import type { ChatConversation, ChatMedia, ChatMessage } from '../chat-message';
import type { ForwardContext } from '../forward-context';
import type { UserData } from '../user-data';

/** Shared empty values: their identity never changes, so selecting them never draws anything anew. Nobody adds to them. */
export const EMPTY_ARRAY: never[] = [];
export const EMPTY_OBJECT: Record<string, never> = {};

export type By<Value> = Record<string, Value>;
export type ChatUser = UserData & { id: string };

/** What is chosen for a new group, as it stands at first. */
const newConversationSettings = {
  isPrivate: true,
  isEncrypted: false,
  requireAdminApproval: false,
  canEditGroupSettings: true,
  canSendMessages: true,
  canAddMembers: true,
} satisfies Partial<Record<ConversationFlag, boolean>>;
export type NewConversationSettings = Record<keyof typeof newConversationSettings, boolean> & {
  name?: string;
  /** a code such as "5m"; nothing when none was ever chosen */
  autoDeleteDuration?: string;
};

/** The message that the next one answers. */
export type ComposerReplyContext = {
  replyToMessageId: string;
  replyPreview?: string | null;
  replySenderName?: string | null;
  replyMedia?: ChatMedia[] | null;
  /** which of its attachments is meant */
  replyMediaIndex?: number | null;
};
export type ComposerEditContext = {
  messageId: string;
  originalContent: string;
  editStartTime: number;
  /** what was being written when the edit began */
  setAside?: string;
};
export type ComposerLinkPreview = { url: string; [further: string]: unknown };

export const initialChatState = {
  user: null as ChatUser | null,
  userToken: '',
  /** the joined channel of the conversation being worked on */
  channel: null as Channel | null,
  inboxChannel: null as Channel | null,
  conversations: EMPTY_ARRAY as ChatConversation[],
  activeConversation: null as ChatConversation | null,
  /** the same, while no other screen covers it */
  seenConversationId: null as string | null,
  activeThread: null as ChatConversation | null | undefined,
  /** people picked on the new-conversation screens */
  participants: EMPTY_ARRAY as unknown[],

  /** a window of each conversation, newest first */
  messages: {} as By<ChatMessage[]>,
  threadMessages: {} as By<ChatMessage[]>,
  hasLoadedHistory: {} as By<boolean>,
  isUserScrolledUp: {} as By<boolean>,
  unreadCountWhileScrolledUp: {} as By<number>,
  /** the newest message shown of a window that doesn't reach the newest ones; whatever is newer in it waits out of sight */
  windowEnds: {} as By<{ createdAt: string; id: string } | null>,
  messageCursors: {} as By<string | null>,
  hasMoreMessages: {} as By<boolean>,
  isLoadingHistory: {} as By<boolean>,
  /** what the person writes stays here while the server names a reader whom they can't see among the members */
  hasHiddenMember: {} as By<boolean>,

  /** percent by the name of the file */
  mediaUploadProgress: {} as By<number>,
  scrollToMessage: null as string | null,
  showMessageOptionsFor: '',
  replyMessage: {} as By<unknown>,
  linkPreviews: {} as By<unknown[]>,
  media: {} as By<ChatMedia[]>,
  newConversationSettings: newConversationSettings as NewConversationSettings,
  shouldTriggerSearch: false,

  composerMedia: {} as By<ChatMedia[]>,
  composerTexts: {} as By<string>,
  composerDrafts: {} as By<{ text: string; timestamp: Date }>,
  composerReplyContext: {} as By<ComposerReplyContext | null>,
  composerForwardContext: {} as By<ForwardContext | null>,
  composerEditContext: {} as By<ComposerEditContext | null>,
  composerLinkPreviews: {} as By<ComposerLinkPreview[]>,

  /** display names by user id */
  typingUsers: {} as By<By<string>>,
  threadTypingUsers: {} as By<By<string>>,
  messageSearchResults: null as { id: string }[] | null,
  messageSearchIndex: 0,
};

export type ChatState = typeof initialChatState;

/** Changes the state and tells the readers. A change that returns the state itself wakes nobody. */
export type Change<State> = (change: Partial<State> | ((state: State) => Partial<State> | State)) => void;

/** A new map in which one key holds a new value; the others keep theirs. */
export const put = <Value>(map: By<Value>, key: string, value: Value): By<Value> => ({ ...map, [key]: value });

export function drop<Value>(map: By<Value>, key: string): By<Value> {
  const { [key]: _dropped, ...rest } = map;
  return rest;
}
