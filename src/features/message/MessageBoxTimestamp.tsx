/*
 * Shows the foot of a message and dims the delivery mark briefly when its status changes. The box
 * context supplies message and status, and `roomForFoot` decides whether the row stands in the
 * flow or beside the last line. `DeliveryMark` keeps the last status it showed in a ref and drives
 * a shared opacity from an effect, so the animation needs no render of its own.
 */
import { useEffect, useRef } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withSequence, withTiming } from 'react-native-reanimated';
import { MessageStatusIcon } from '@/ui/components/MessageStatusIcon';
import { QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';
import { roomForFoot } from './message-foot';
import type { DeliveryStatus } from './message-status';
import { formatMessageTime } from './message-time';

/** The foot of a message: when it was written, and how far an own one has come. */
export function MessageBoxTimestamp({ containerStyle }: { containerStyle?: StyleProp<ViewStyle> }) {
  const box = useMessageBoxContext();
  const { message, status } = box;
  const { colors } = useTheme();
  // The key on `DeliveryMark` gives each message a fresh mark: when this view is handed another
  // message, the different status isn't mistaken for progress.
  return (
    <View style={[styles.foot, roomForFoot(box) > 0 && styles.beside, containerStyle]}>
      <QueltText Caption2Regular color={colors.labels_secondary}>
        {formatMessageTime(message.createdAt)}
      </QueltText>
      {message.isEdited && (
        <QueltText Caption2Regular color={colors.labels_secondary}>
          Edited
        </QueltText>
      )}
      {status && <DeliveryMark key={message.id} status={status} />}
    </View>
  );
}

/** Pulses once when the message gets further while somebody looks at it. */
function DeliveryMark({ status }: { status: DeliveryStatus }) {
  const opacity = useSharedValue(1);
  const shown = useRef(status);
  // The ref starts at the first status, so mounting doesn't pulse. A later change is noted first,
  // then the mark goes to 0.5 in 100 ms and back to 1 in 200 ms.
  useEffect(() => {
    if (shown.current === status) return;
    shown.current = status;
    const easing = Easing.circle;
    opacity.set(withSequence(withTiming(0.5, { duration: 100, easing }), withTiming(1, { duration: 200, easing })));
  }, [status, opacity]);
  const { colors, colorScheme } = useTheme();
  const pulse = useAnimatedStyle(() => ({ opacity: opacity.get() }), [opacity]);
  return (
    <Animated.View style={[styles.mark, pulse]}>
      <MessageStatusIcon status={status} size={17} emphasis={colorScheme === 'dark' ? colors.white : undefined} />
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  foot: { flexDirection: 'row', alignItems: 'center', alignSelf: 'flex-end', gap: 4, paddingHorizontal: 10 },
  // At the end of the last line, which leaves room for it.
  beside: { position: 'absolute', right: 4, bottom: 5 },
  mark: { minWidth: 17, height: 17, alignItems: 'center', justifyContent: 'center' },
});
