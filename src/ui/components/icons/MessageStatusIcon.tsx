/*
 * Maps a status to a clock, the word "Failed" or a check icon. Sending and failed are text and
 * return early; the other three are looked up in `marks`. A missing or unknown status shows
 * nothing.
 */
import { memo } from 'react';
import { type ColorValue, View } from 'react-native';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { AppIconComponent } from './AppIconComponent';
import { icons } from './icons';

/**
 * Delivered and read share one icon, so besides the colour only the label tells them apart.
 */
const marks = {
  sent: { label: 'Sent', icon: icons.check, color: 'labels_secondary' },
  delivered: { label: 'Delivered', icon: icons.readUnread, color: 'labels_secondary' },
  read: { label: 'Read', icon: icons.readUnread, color: 'read_receipt' },
} as const;

type Props = {
  status?: string | null;
  /**
   * Sizes the check icons only; the clock and "Failed" keep the size of their text style.
   */
  size?: number;
  /** of "read" and "failed", on a ground where their own colours can't be seen */
  emphasis?: ColorValue;
};

/** How far one of the person's own messages has come. */
export const MessageStatusIcon = memo(function MessageStatusIcon({ status, size = 17, emphasis }: Props) {
  const { colors } = useTheme();
  if (status === 'sending')
    return (
      <QueltText Caption2Emphasized aria-label="Sending" color={colors.labels_secondary}>
        {GLYPHS.clock.char}
      </QueltText>
    );
  if (status === 'failed')
    return (
      <QueltText FootnoteItalic color={emphasis ?? colors.primary_red}>
        Failed
      </QueltText>
    );
  if (!status || !Object.hasOwn(marks, status)) return null;
  const { label, icon, color } = marks[status as keyof typeof marks];
  // `emphasis` recolours read alone here; sent and delivered keep their theme colour.
  return (
    <View role="img" aria-label={label}>
      <AppIconComponent name={icon} size={size} color={(status === 'read' && emphasis) || colors[color]} />
    </View>
  );
});
