/*
 * Draws the state of a sent message from its status string: a clock glyph while sending, a word
 * when it failed, and otherwise an icon looked up in a table. A missing or unknown status draws
 * nothing.
 */
import { memo } from 'react';
import { View } from 'react-native';
import { icons } from '@/messaging/icons';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { AppIconComponent } from './AppIconComponent';

/**
 * Delivered and read share one icon, so only the colour and the label tell them apart.
 */
const marks = {
  sent: { label: 'Sent', icon: icons.check, color: 'labels_secondary' },
  delivered: { label: 'Delivered', icon: icons.readUnread, color: 'labels_secondary' },
  read: { label: 'Read', icon: icons.readUnread, color: 'read_receipt' },
} as const;

/** How far one of the person's own messages has come. */
export const MessageStatusIcon = memo(function MessageStatusIcon({ status, size = 17 }: { status?: string | null; size?: number }) {
  const { colors } = useTheme();
  if (status === 'sending')
    return (
      <QueltText Caption2Emphasized aria-label="Sending" color={colors.labels_secondary}>
        {GLYPHS.clock.char}
      </QueltText>
    );
  if (status === 'failed')
    return (
      <QueltText FootnoteItalic color={colors.primary_red}>
        Failed
      </QueltText>
    );
  // Only the table's own keys count: a status such as "toString" would otherwise find an inherited
  // function and pass.
  if (!status || !Object.hasOwn(marks, status)) return null;
  const { label, icon, color } = marks[status as keyof typeof marks];
  return (
    <View role="img" aria-label={label}>
      <AppIconComponent name={icon} size={size} color={colors[color]} />
    </View>
  );
});
