/*
 * Renders message boxes and composers on sample data, as two gallery topics. Both put their pieces
 * inside Idle, which first overwrites functions of the message service, the attachments and the
 * store, and only then lets its children mount. Composers also writes a draft into the shared chat
 * store for each composer, under the id of the conversation that the composer is given.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { View } from 'react-native';
import type { ChatMedia } from '@/chat/chat-message';
import { type ChatStoreApi, useChatStoreApi } from '@/chat/store/chat-store';
import { MessageInputV2 } from '@/features/composer/MessageInputV2';
import MessageBox from '@/features/message/box/MessageBox';
import { MessagePortalRenderer } from '@/features/message/lifted/MessagePortal';
import { useAttachments } from '@/messaging/media/use-attachments';
import { useMessageService } from '@/messaging/use-message-service';
import { clock } from '@/platform/basics/clock';
import { conversation, knownFiles, messages, sending } from './chat-samples';
import { picture, Sample } from './Sample';

const nothing = async () => {};

/** Nothing that is pressed here is sent, fetched or stored: the device's services do nothing but look real. */
function Idle({ children }: { children: ReactNode }) {
  const store = useChatStoreApi();
  const service = useMessageService();
  const attachments = useAttachments();
  const [isIdle, setIdle] = useState(false);
  useEffect(() => {
    // Attachments may be absent at first. Nothing is shown until they arrive, when the effect runs
    // again.
    if (!attachments) return;
    // Reaches the object's own enumerable keys only; methods on a prototype would be passed over.
    for (const name of Object.keys(service)) Object.assign(service, { [name]: nothing });
    Object.assign(attachments, { locate: nothing, downloadOnce: nothing, downloadAllMedia: nothing });
    attachments.known.setState(knownFiles());
    store.setState({ toggleReaction: nothing, mediaUploadProgress: sending });
    setIdle(true);
  }, [store, service, attachments]);
  // React runs the effects of children before those of their parent. Children mounted from the
  // start could therefore call the real functions before they are replaced.
  return isIdle && children;
}

/**
 * Both have the id that the sample messages carry as `conversationId`; only type and name differ.
 */
const chats = { direct: conversation('gallery'), group: conversation('gallery', 'group', 'Sunday hike') };

/**
 * Flattening the kinds makes the sample names React keys in one list, so a name may not occur in
 * two kinds. The group shows three messages, index 0 opening the sequence and index 2 closing it,
 * so the `slice` and the 2 have to change together.
 */
const Messages = () => (
  <Idle>
    {Object.values(messages)
      .flatMap(Object.entries<(typeof messages)['text'][string]>)
      .map(([name, list]) => (
        <Sample key={name} name={name} width={460}>
          <View>
            {list.map((message) => (
              <MessageBox key={message.id} message={message} activeDM={chats.direct} isFirstInSequence />
            ))}
          </View>
        </Sample>
      ))}
    <Sample name="In a group" width={460}>
      <View>
        {messages.text['Text that came']?.slice(0, 3).map((message, at) => (
          <MessageBox key={message.id} message={message} activeDM={chats.group} isFirstInSequence={at === 0} isLastInSequence={at === 2} />
        ))}
      </View>
    </Sample>
    <MessagePortalRenderer conversation={chats.direct} />
  </Idle>
);

const photo: ChatMedia = { id: 'photo', name: 'lake.jpg', type: 'image/jpeg', size: 2_400_000, url: picture };
const paper: ChatMedia = { id: 'paper', name: 'A list of all that has to be thought of.docx', type: 'application/msword', size: 84_000 };
const quoted = { replyToMessageId: 'gone', replySenderName: 'Ada Byron', replyPreview: 'Who brings the map?' };

/** What stands in each composer, by its key. */
const fill: Record<string, (state: ReturnType<ChatStoreApi['getState']>, key: string) => void> = {
  Empty: () => {},
  'With words': (state, key) => state.setComposerText(key, 'I do.\nAnd who thinks of the bread?'),
  Answering: (state, key) => state.setComposerReplyContext(key, quoted),
  Correcting(state, key) {
    state.setComposerText(key, 'I do');
    state.setComposerEditContext(key, { messageId: 'own', originalContent: 'I doo', editStartTime: clock.now() });
  },
  'With attachments': (state, key) => state.setComposerMedia(key, [photo, paper]),
};

function Composers() {
  const store = useChatStoreApi();
  // The lazy initialiser fills the store before the first composer renders. It isn't repeated on
  // later renders, which would write over what somebody has typed since.
  const [composers] = useState(() =>
    Object.entries(fill).map(([name, write], at) => {
      // The index gives each composer a conversation of its own, from `gallery-0` for Empty to
      // `gallery-4` for the attachments, so their drafts don't mix.
      const chat = conversation(`gallery-${at}`);
      write(store.getState(), chat.id);
      return { name, chat };
    }),
  );
  return (
    <Idle>
      {composers.map(({ name, chat }) => (
        <Sample key={name} name={name} bare width="100%">
          <MessageInputV2 conversation={chat} />
        </Sample>
      ))}
    </Idle>
  );
}

export const chatTopics = { Messages, Composers };
