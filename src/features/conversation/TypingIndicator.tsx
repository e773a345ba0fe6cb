/*
 * Draws one bubble with pulsing dots for each entry in a map from user id to name. No timer or
 * state lives here: a bubble stays until the caller takes its entry out of the map or hides the
 * whole indicator. All movement is declared as keyframes in styles, so no effect has to start or
 * stop it.
 */
import { StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import Animated from '@/platform/motion/motion';
import { COLUMN } from '@/platform/screen/screen-size';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { QueltText, SPACING_12, useTheme } from '@/ui/design';

type Conversation = Pick<ChatConversation, 'type'>;

/** Who is writing at this moment. */
export function TypingIndicator({
  typingUsers,
  visible,
  conversation,
}: {
  /** display names by user id */
  typingUsers: Record<string, string>;
  /**
   * False removes the bubbles whatever the map holds, and they play their arrival again when they
   * come back.
   */
  visible: boolean;
  /**
   * Any type other than 'direct' is treated as a group, where the bubble needs an avatar and a
   * name to tell the writers apart.
   */
  conversation: Conversation;
}) {
  if (!visible) return null;
  return (
    <View style={styles.people}>
      {Object.entries(typingUsers).map(([id, userName]) => (
        <TypingIndicatorItem key={id} userName={userName} conversation={conversation} />
      ))}
    </View>
  );
}

/**
 * There is no end frame, so the animation runs towards the item's own style: from transparent and
 * 10 points too low to opaque and in place.
 */
const arrival = { from: { opacity: 0, transform: [{ translateY: 10 }] } };

function TypingIndicatorItem({ userName, conversation }: { userName: string; conversation: Conversation }) {
  const { colors } = useTheme();
  const isGroup = conversation.type !== 'direct';
  return (
    <Animated.View
      role="status"
      aria-label={`${userName} is typing`}
      style={[styles.item, { animationName: arrival, animationDuration: 300 }]}
    >
      {isGroup && <NameAvatar name={userName} size={32} />}
      <View style={[styles.bubble, { backgroundColor: colors.bubble_gray }]}>
        {isGroup && (
          <QueltText CalloutEmphasized numberOfLines={1} color={colors.figure_gray} style={styles.name}>
            {userName}
          </QueltText>
        )}
        <TypingDots />
      </View>
    </Animated.View>
  );
}

/**
 * One pass takes 600 ms and alternates in direction, so a dot needs 1200 ms to brighten from 0.3
 * to 1 and fade back.
 */
const pulse = { from: { opacity: 0.3 }, to: { opacity: 1 } };

/**
 * The dots start 0, 200 and 400 ms after mounting, which makes the light travel from left to
 * right. The plain opacity of 0.3 holds during the delay; without it the second and third dot
 * would stand at full strength and then drop to 0.3 when their animation begins.
 */
function TypingDots() {
  const { colors } = useTheme();
  return (
    <View style={styles.dots}>
      {[0, 200, 400].map((animationDelay) => (
        <Animated.View
          key={animationDelay}
          style={[
            styles.dot,
            {
              backgroundColor: colors.figure_secondary,
              opacity: 0.3,
              animationName: pulse,
              animationDuration: 600,
              animationDelay,
              animationDirection: 'alternate',
              animationIterationCount: 'infinite',
            },
          ]}
        />
      ))}
    </View>
  );
}

/**
 * In people the padding follows the spread and so wins over one that COLUMN may bring.
 */
const styles = StyleSheet.create({
  // As wide as the messages above.
  people: { ...COLUMN, paddingHorizontal: SPACING_12 },
  item: { flexDirection: 'row', alignItems: 'flex-end', gap: 4, marginVertical: SPACING_12 },
  bubble: { maxWidth: '75%', borderRadius: 16, borderBottomLeftRadius: 0 },
  name: { fontWeight: '600', fontSize: 14, paddingHorizontal: 12, paddingTop: 8 },
  dots: { flexDirection: 'row', padding: SPACING_12 },
  dot: { width: 6, height: 6, borderRadius: 3, marginHorizontal: 2 },
});
