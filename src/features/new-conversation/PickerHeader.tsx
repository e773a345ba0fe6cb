/*
 * Builds the headers of the picker screens from the shared header parts. PickerHeader lays out a
 * title, an optional line under it and one slot on each side; NewGroupHeader fills it for the two
 * group steps with a member count and a cancel button that goes back. HeaderButton is the text
 * button made for those slots.
 */
import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { HeaderComponent as Header } from '@/ui/components/headers/HeaderComponent';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { QueltText, useTheme } from '@/ui/design';
import { MOST_MEMBERS } from './picker-rules';

/**
 * Leaving out `left` gives the back button, whereas null leaves that side empty. The line under
 * the title is omitted for undefined alone, so an empty string still takes up its row.
 */
type Props = { title: string; subtitle?: string; left?: ReactNode; right?: ReactNode };

/** The header of the screens on the way to a new conversation. */
export function PickerHeader({ title, subtitle, left = <Header.BackButton />, right }: Props) {
  const { colors } = useTheme();
  return (
    <Header backgroundColor={colors.background_grouped_primary} style={styles.header}>
      <Header.Left>{left}</Header.Left>
      <Header.Center style={styles.titles}>
        <Header.Title style={styles.whole}>{title}</Header.Title>
        {subtitle !== undefined && (
          <QueltText FootnoteRegular numberOfLines={1} color={colors.figure_secondary} style={styles.whole}>
            {subtitle}
          </QueltText>
        )}
      </Header.Center>
      <Header.Right>{right}</Header.Right>
    </Header>
  );
}

/** The two steps to a new group share their title and the way back. */
export function NewGroupHeader({ members, right }: { members: number; right: ReactNode }) {
  const goBack = useGoBack();
  return (
    <PickerHeader
      title="New Group"
      subtitle={`${members} of ${MOST_MEMBERS} members`}
      left={<HeaderButton label="Cancel" onPress={goBack} />}
      right={right}
    />
  );
}

/**
 * `disabled` blocks the press and also fades the label to half. `hitSlop` lets touches up to 12
 * points outside the short label count.
 */
export function HeaderButton({ label, disabled = false, onPress }: { label: string; disabled?: boolean; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <Touchable hitSlop={12} disabled={disabled} onPress={onPress} style={disabled && styles.off}>
      <QueltText BodyEmphasized color={colors.primary_accent_blue}>
        {label}
      </QueltText>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  header: { minHeight: 64 },
  titles: { flexDirection: 'column' },
  whole: { flexShrink: 0 },
  off: { opacity: 0.5 },
});
