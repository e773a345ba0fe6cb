import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { TouchableProps } from '@/platform/screen/touchable';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';
import { NameAvatar } from '../pictures/NameAvatar';
import { ConversationBaseButton } from './ConversationBaseButton';

/** The letter over a section of people. It stays in sight while they scroll beneath it. */
export function PeopleLetter({ children }: { children: ReactNode }) {
  const { colors } = useTheme();
  return (
    <QueltText
      SubheadEmphasized
      role="heading"
      numberOfLines={1}
      color={colors.figure_secondary}
      style={[styles.letter, { backgroundColor: colors.background_grouped_primary }]}
    >
      {children}
    </QueltText>
  );
}

export const PeopleLine = () => <Separator style={styles.line} />;

type RowProps = TouchableProps & {
  /** what the picture is made from */
  name: string;
  /** its place in the section: 0 the first, -1 the last, nothing when it is alone */
  index?: number;
  end: ReactNode;
};

/** Somebody, or a group, to be picked. */
export function PeopleRow({ name, end, children, ...row }: RowProps) {
  const { colors } = useTheme();
  return (
    <ConversationBaseButton
      {...row}
      leftContent={<NameAvatar name={name} size={48} />}
      rightContent={end}
      style={[styles.row, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <View style={styles.names}>{children}</View>
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  letter: { paddingHorizontal: SPACING_16, paddingTop: SPACING_16, paddingBottom: SPACING_8 },
  line: { marginLeft: 80 },
  row: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_8, minHeight: 64 },
  names: { gap: 2, paddingLeft: 4 },
});
