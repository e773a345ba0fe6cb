/*
 * Builds the send and save buttons on one RoundButton, which settles size, colours and whether it
 * can be pressed. Each outer button brings its label, its icon and its action, either the caller's
 * or the composer's own. The composer's own actions are asynchronous, and their failures end in
 * the log.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, type ColorValue, type StyleProp, type ViewStyle } from 'react-native';
import { log } from '@/platform/basics/log';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { GLYPHS, QueltText, SPACING_6, SPACING_24, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useMessageComposerContext } from '../message-composer-context';

type ButtonProps = {
  /** in place of the composer's own rule */
  disabled?: boolean;
  size?: number;
  style?: StyleProp<ViewStyle>;
};

/**
 * The icon is a function because its colour depends on the disabled state, which only RoundButton
 * works out.
 */
type RoundProps = ButtonProps & { label: string; icon: (color: ColorValue) => ReactNode; onPress: () => void };

function RoundButton({ label, icon, onPress, disabled, size = SPACING_24 + SPACING_6, style }: RoundProps) {
  const { composer } = useMessageComposerContext();
  const { colors } = useTheme();
  // Only a missing `disabled` falls back to canSend. An explicit false keeps the button active
  // even when the composer has nothing to send, which a caller with its own action may need.
  const isDisabled = disabled ?? !composer.canSend;
  return (
    <IconButton
      aria-label={label}
      disabled={isDisabled}
      hitSlop={isDisabled ? undefined : 8}
      onPress={onPress}
      style={[{ width: size, height: size, backgroundColor: isDisabled ? colors.fill_secondary_alt : colors.primary_accent_blue }, style]}
    >
      {icon(isDisabled ? colors.figure_tertiary : colors.white)}
    </IconButton>
  );
}

/** `onSend` stands in for the composer's own sending. */
export function MessageComposerSendButton({ onSend, ...button }: ButtonProps & { onSend?: () => void }) {
  const { composer } = useMessageComposerContext();
  // The catch covers the composer's sending alone, so the rejected promise doesn't go unhandled.
  // An onSend that is passed in has to deal with its own failures.
  const send = onSend ?? (() => composer.sendMessage().catch((failure) => log.error('Failed to send message:', failure)));
  const arrow = (color: ColorValue) =>
    composer.isWaiting ? (
      <ActivityIndicator aria-label="Waiting for the files" size="small" color={color} />
    ) : (
      <QueltText SubheadEmphasized color={color} style={{ pointerEvents: 'none' }}>
        {GLYPHS['arrow-up'].char}
      </QueltText>
    );
  // The caller's props are spread first, so they can't replace the label, the icon or the action.
  return <RoundButton {...button} label="Send" icon={arrow} onPress={() => void send()} />;
}

/** `onEdit` stands in for the composer's own way to save the text. */
export function MessageComposerEditButton({ onEdit, ...button }: ButtonProps & { onEdit?: () => void }) {
  const { composer } = useMessageComposerContext();
  const save = onEdit ?? (() => composer.handleEditMessage().catch((failure) => log.error('Failed to edit message:', failure)));
  const check = (color: ColorValue) => <Drawing path={marks.check} width={18} height={18} color={color} />;
  return <RoundButton {...button} label="Save" icon={check} onPress={() => void save()} />;
}
