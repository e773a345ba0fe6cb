import { useRef } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import type { DeliveryStatus } from '@/chat/message-status';
import Animated from '@/platform/motion/motion';
import { MessageStatusIcon } from '@/ui/components/icons/MessageStatusIcon';
import { QueltText, useTheme } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';
import { roomForFoot } from './message-foot';
import { useQuietColor } from './use-quiet-color';

/** The foot of a message: when it was written, and how far an own one has come. */
export function MessageBoxTimestamp({ containerStyle }: { containerStyle?: StyleProp<ViewStyle> }) {
  const box = useMessageBoxContext();
  const { message, status, times } = box;
  const color = useQuietColor();
  return (
    <View style={[styles.foot, roomForFoot(box) > 0 && styles.beside, containerStyle]}>
      <QueltText Caption2Regular color={color}>
        {times}
      </QueltText>
      {message.isEdited && (
        <QueltText Caption2Regular color={color}>
          Edited
        </QueltText>
      )}
      {status && <DeliveryMark key={message.id} status={status} />}
    </View>
  );
}

const pulse = { animationName: { '33%': { opacity: 0.5 } }, animationDuration: 300, animationTimingFunction: 'ease-in-out' } as const;

/** Pulses once when the status changes while the message is on the screen. */
function DeliveryMark({ status }: { status: DeliveryStatus }) {
  const { colors, colorScheme } = useTheme();
  const first = useRef(status);
  const mark = <MessageStatusIcon status={status} size={17} emphasis={colorScheme === 'dark' ? colors.white : undefined} />;
  if (status === first.current) return <View style={styles.mark}>{mark}</View>;
  return (
    <Animated.View key={status} style={[styles.mark, pulse]}>
      {mark}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  foot: { flexDirection: 'row', alignItems: 'center', alignSelf: 'flex-end', gap: 4, paddingHorizontal: 10 },
  // At the end of the text's last line, where `roomForFoot` keeps a gap.
  beside: { position: 'absolute', right: 4, bottom: 5 },
  mark: { minWidth: 17, height: 17, alignItems: 'center', justifyContent: 'center' },
});
