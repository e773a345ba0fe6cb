/** Every app event with what it carries. */
export type AppEvents = {
  /** sign-in with the access token, sign-out with null */
  token: string | null;
  tokenRefreshed: { token: string; user: Record<string, unknown> };
  /** The local database was cleared, recovered or restored: read again. With the sessions kept, those in it are as current as before. */
  databaseReinitialized: { keepsSessions: boolean } | undefined;
  /** Nothing of the person's backups is missing here any more. */
  historySettled: undefined;
  /** a notification that was opened while the app was in the background */
  backgroundNotificationNavigation: string;
  loader: boolean;
  requestAutoScroll: { conversationId: string };
  renderedItemIndex: { conversationId: string; index: number };
  /** Somebody calls: what lies above the app gives way. */
  callRings: undefined;
  /** The microphone opens: nothing plays into it any more, and no recording goes on in a call. */
  listens: 'call' | 'recording';
  /** Somebody has begun to play it: one can't listen to a video and to what somebody says at once. */
  plays: 'video' | 'sound';
  /** A message of this device couldn't leave, and a retry by itself won't help. */
  messageFailed: undefined;
  /** something that the person has to know of, wherever they are by now */
  toast: string;
  /** stays on the screen until one of the answers is pressed, and holds nobody up */
  notice: { title: string; message: string; answers: { label: string; act?: () => void }[] };
  /** attachments that were deleted with their messages */
  attachmentsGone: { id: string; url?: string | null }[];
  /** texts that this device has stored, new ones and corrected ones */
  textsStored: { userId: string; conversationId: string; messages: { id: string; senderId: string; content: string | null }[] };
  /** stored messages that were changed or deleted, here or in another tab, whether they are on the screen or not */
  messagesChanged: string[];
  /** a reaction that was given or taken back on this device: those who have the conversation open see it at once */
  ownReaction: { userId: string; conversationId: string; event: 'reaction:add' | 'reaction:remove'; reaction: object };
};

type Listener<Name extends keyof AppEvents> = (payload: AppEvents[Name]) => void;
const listeners = new Map<keyof AppEvents, Set<Listener<never>>>();

export const events = {
  /** Gives back the function that ends the listening. */
  on<Name extends keyof AppEvents>(name: Name, listener: Listener<Name>): () => void {
    const set = listeners.get(name) ?? new Set();
    listeners.set(name, set.add(listener as Listener<never>));
    return () => set.delete(listener as Listener<never>);
  },
  emit<Name extends keyof AppEvents>(name: Name, payload: AppEvents[Name]) {
    for (const listener of [...(listeners.get(name) ?? [])]) (listener as Listener<Name>)(payload);
  },
};
