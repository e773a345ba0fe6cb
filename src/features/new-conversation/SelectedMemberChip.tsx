/*
 * Draws a picked person as a small upright chip: avatar, alias and a clear button in the corner.
 * It leaves the selection alone and hands the person's id to `onRemove`. Its measures follow the
 * system's font scale, so that the alias keeps its room when text is large.
 */
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { marks } from '@/ui/components/icons/drawings';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { QueltText, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import type { SelectableUser } from './selectable-user';

/**
 * The least width, at normal text size or below. At a font scale of 1.5 the chip is 99 wide, while
 * the avatar stops growing at 1.3 and stays at 52.
 */
const WIDTH = 66;

/** Somebody who is picked, with the button that takes them out again. */
export function SelectedMemberChip({ user, onRemove }: { user: SelectableUser; onRemove: (id: string) => void }) {
  const { colors } = useTheme();
  const { fontScale } = useWindowDimensions();
  return (
    <View style={[styles.chip, { width: Math.max(WIDTH, WIDTH * fontScale) }]}>
      <NameAvatar name={user.alias} size={Math.round(40 * Math.min(fontScale, 1.3))} />
      <QueltText Caption1Regular numberOfLines={1} color={colors.figure_secondary} style={styles.alias}>
        {`@${user.alias}`}
      </QueltText>
      <Touchable aria-label={`Remove ${user.alias}`} hitSlop={20} onPress={() => onRemove(user.id)} style={styles.remove}>
        <View style={[styles.ground, { backgroundColor: colors.background_grouped_primary }]}>
          <Drawing path={marks.clear} width={20} height={20} color={colors.figure_secondary} />
        </View>
      </Touchable>
    </View>
  );
}

const styles = StyleSheet.create({
  chip: { alignItems: 'center', gap: 4, paddingVertical: 4 },
  alias: { textAlign: 'center', maxWidth: '100%' },
  // above the avatar, which has a z-index of its own
  remove: { position: 'absolute', top: 2, right: 2, zIndex: 20 },
  ground: { borderRadius: 10 },
});
