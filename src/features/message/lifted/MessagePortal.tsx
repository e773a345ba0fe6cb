import { useEffect, useLayoutEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import { ownPlace, takesPart } from '@/chat/may-write';
import { useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { useMessageService } from '@/messaging/use-message-service';
import { markedIn } from '@/platform/focus/marked-text';
import Animated, { useAnimatedStyle, useSharedValue, withSpring, withTiming } from '@/platform/motion/motion';
import { AboveKeyboard } from '@/platform/screen/above-keyboard';
import { keyboard } from '@/platform/screen/keyboard';
import { useScreenFrame } from '@/platform/screen/screen-size';
import { closePortalAnimation, type Lifted, useLiftedMessage } from '../box/lifted-message';
import MessageBox from '../box/MessageBox';
import { spaceAbove, spaceBelow } from '../box/message-spacing';
import { PICKER_HEIGHT, PICKER_WIDTH } from './FloatingEmojiPicker';
import { GAP, type LiftedPlace, placeLifted } from './lifted-place';
import { MessageBoxInteractions } from './MessageBoxInteractions';
import { OPTIONS_WIDTH, optionsHeight } from './MessageOptions';

const EDGE = 12;
const SPRING = { damping: 20, stiffness: 300, mass: 0.8 };
/** the initials beside the messages of a group */
const GUTTER = 36;

/** The last child of a conversation's screen: shows the message that was lifted out of it, with what can be done. */
export function MessagePortalRenderer({ conversation }: { conversation: ChatConversation }) {
  const lifted = useLiftedMessage((state) => state.lifted);
  const message = useChatStore(({ messages, hasMoreMessages }) => {
    if (!lifted) return undefined;
    const { id } = conversation;
    // Right after a start the messages on the screen come from a copy, and aren't in the store yet.
    return messages[id]?.find((one) => one.id === lifted.message.id) ?? (hasMoreMessages[id] === undefined ? lifted.message : undefined);
  });
  const isGone = lifted !== null && !message;
  useEffect(() => {
    if (isGone) closePortalAnimation();
  }, [isGone]);
  useEffect(() => closePortalAnimation, []);
  const isOpen = lifted && message;
  return (
    <>
      <Dusk isOver={!isOpen || Boolean(lifted.pointer)} />
      {isOpen && (
        <AboveKeyboard>
          <MessagePortal key={lifted.message.id} lifted={lifted} message={message} conversation={conversation} />
        </AboveKeyboard>
      )}
    </>
  );
}

/** Fades the backdrop out after the layer has gone, also where a dialog with a backdrop of its own follows. */
function Dusk({ isOver }: { isOver: boolean }) {
  const strength = useSharedValue(0);
  useLayoutEffect(() => {
    if (isOver) return;
    return () => {
      strength.set(1);
      strength.set(withTiming(0, { duration: 200 }));
    };
  }, [isOver, strength]);
  const fading = useAnimatedStyle(() => ({ opacity: strength.get() }), [strength]);
  return <Animated.View style={[StyleSheet.absoluteFill, styles.backdrop, styles.passed, fading]} />;
}

type Props = { lifted: Lifted; message: ChatMessage; conversation: ChatConversation };

function MessagePortal({ lifted, message, conversation }: Props) {
  const { box, pointer, composerRef } = lifted;
  const userId = useUser()?.id ?? '';
  const store = useChatStoreApi();
  const service = useMessageService();
  const seen = useLiftedMessage(({ frame }) => frame);
  const { left, width, height } = useScreenFrame();
  const x = box.x - left;
  const { top, bottom } = useSafeAreaInsets();
  useEffect(() => keyboard.dismiss(), []);
  // When the window's width changes, as by turning a phone, the measured place of the message is no longer right.
  const [openedAt] = useState(width);
  useEffect(() => {
    if (width !== openedAt) closePortalAnimation();
  }, [width, openedAt]);

  // A press on the menu may end it.
  const [marked] = useState(() => markedIn(message.id));
  const context = { message, conversation, userId, store, service, marked, composer: composerRef };
  // It may be corrected, deleted or reacted to meanwhile: the menu makes room.
  const [grown, setGrown] = useState(box.height);
  const isOwn = message.senderId === userId;
  const bar = message.deletedAt || !takesPart(conversation, ownPlace(conversation, userId)) ? 0 : PICKER_HEIGHT;
  const room = { top: top + EDGE, bottom: height - bottom - 32 };
  // Where bar and menu fit neither one above the other nor side by side, as in a page zoomed to 400 %, the options scroll.
  const fitsBeside = width >= OPTIONS_WIDTH + PICKER_WIDTH + GAP + 2 * EDGE;
  const options = Math.min(optionsHeight(context), room.bottom - room.top - (bar && !fitsBeside ? bar + GAP : 0));
  const above = spaceAbove(lifted);
  const shown = grown - above - (message.reactions?.length ? 0 : spaceBelow(message, lifted));
  const place: LiftedPlace = pointer
    ? placeLifted(pointer.y - GAP, { bar, message: 0, menu: options }, room)
    : placeLifted(box.y + above, { bar, message: shown, menu: options }, room);

  const side = (own: number, past = 0) => {
    if (pointer) return { left: Math.max(EDGE, Math.min(pointer.x - left, width - own - EDGE)) };
    if (isOwn) return { right: width - x - box.width + past };
    return { left: x + (conversation.type === 'direct' ? 0 : GUTTER) + past };
  };
  // The pieces move together with the message.
  const at = (y: number) => y - (pointer ? 0 : place.shift);

  return (
    <View style={StyleSheet.absoluteFill}>
      <Pressable
        accessible={false}
        tabIndex={-1}
        onPress={closePortalAnimation}
        style={[StyleSheet.absoluteFill, !pointer && styles.backdrop]}
      />
      <Moving shift={pointer ? 0 : place.shift}>
        {!pointer && (
          <View aria-hidden style={[styles.seen, { top: seen.top, height: seen.bottom - seen.top }, place.isCovered && styles.cut]}>
            <View
              onLayout={({ nativeEvent: { layout } }) =>
                setGrown((before) => (Math.abs(layout.height - before) > 1 ? layout.height : before))
              }
              style={[styles.piece, { left: x, top: box.y - seen.top, width: box.width }]}
            >
              <MessageBox
                message={message}
                activeDM={conversation}
                isFirstInSequence={lifted.isFirstInSequence}
                isLastInSequence={lifted.isLastInSequence}
                isInPortal
              />
            </View>
          </View>
        )}
        <MessageBoxInteractions
          context={context}
          options={{ height: options, place: { top: at(place.menuTop), ...side(OPTIONS_WIDTH) } }}
          bar={bar ? { top: at(place.barTop), ...side(PICKER_WIDTH, place.isBeside ? OPTIONS_WIDTH + GAP : 0) } : undefined}
        />
      </Moving>
    </View>
  );
}

/** Message, bar and menu move as one. */
function Moving({ shift, children }: { shift: number; children: React.ReactNode }) {
  const offset = useSharedValue(0);
  useLayoutEffect(() => offset.set(shift && withSpring(shift, SPRING)), [offset, shift]);
  const moved = useAnimatedStyle(() => ({ transform: [{ translateY: offset.get() }] }), [offset]);
  return <Animated.View style={[styles.pieces, moved]}>{children}</Animated.View>;
}

const styles = StyleSheet.create({
  backdrop: { backgroundColor: 'rgba(0, 0, 0, 0.4)' },
  passed: { zIndex: 1000, pointerEvents: 'none' },
  // The height is 0, so that a press beside the message reaches the layer behind it, which closes the menu.
  pieces: { position: 'absolute', top: 0, left: 0, right: 0, height: 0 },
  seen: { position: 'absolute', left: 0, right: 0, pointerEvents: 'none' },
  // A message that doesn't move is cut off at the edges of the list, as it was before.
  cut: { overflow: 'hidden' },
  piece: { position: 'absolute' },
});
