/*
 * Loads the conversation of the current route and passes it to a render function with the reader's
 * own participant entry; until then a titled frame stands in.
 */
import type { ReactNode } from 'react';
import { useConversationQuery } from '@/api/queries/server-conversation';
import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { useUser } from '@/chat/store/chat-store';
import { useRouteParams } from '@/navigation/route-params';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { Blank } from '@/ui/components/waiting/Blank';
import { Waiting } from '@/ui/components/waiting/Waiting';

type Props = { title: string; children: (conversation: ChatConversation, own: ChatParticipant | null) => ReactNode };

/** Reads the conversation that the route names. `title` stands until it is there, and when there is none. */
export function WithConversation({ title, children }: Props) {
  const userId = useUser()?.id;
  const { conversationId } = useRouteParams<'conversationInfoScreen'>();
  // The id is checked along with `isPending` below, so a route without one gets the note and not
  // the waiting sign.
  const { data: conversation, isPending } = useConversationQuery(conversationId);
  // Data that is there wins over the query's state. `own` is null when the reader isn't among the
  // participants.
  if (conversation) return children(conversation, conversation.participants?.find((one) => one.userId === userId) ?? null);
  return (
    <ScreenFrame title={title}>
      {conversationId && isPending ? (
        <Waiting />
      ) : (
        <Blank glyph="person-2-fill" title="Nothing to show" text="You are not in this conversation, or it doesn't exist any more." />
      )}
    </ScreenFrame>
  );
}
