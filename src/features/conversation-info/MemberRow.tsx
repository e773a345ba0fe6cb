/*
 * Draws one member of a list: the avatar with an online dot, the name, the status, the role and,
 * where the row can be pressed, a chevron. What it shows of the member comes in as plain values,
 * so that the shallow comparison of `memo` can tell whether anything changed. The callback gets
 * the id from the row, which lets one function serve all rows instead of a new one for each.
 */
import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { GLYPHS, QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';

type Props = {
  /**
   * Handed back through `onPress`, so it has to be the id that the callback expects.
   */
  id: string;
  name: string;
  /** whose initials and colour the avatar has */
  avatarName: string;
  picture: string | null;
  /** nothing where it isn't shown */
  isOnline?: boolean;
  /**
   * An empty string leaves the line out.
   */
  status: string;
  /**
   * The text as it is shown, not a code to look up.
   */
  role: string;
  /**
   * Only colours the role; whether the row can be pressed hangs on `onPress` alone.
   */
  isAdmin: boolean;
  /**
   * Comes from the list, which works out the offsets of its rows with the same number.
   */
  height: number;
  /** its place among the members: 0 the first, -1 the last, nothing when it is alone */
  index?: number;
  /** only where there is something to change */
  onPress?: (id: string) => void;
};

/** Drawn again only when something that it shows has changed. */
export const MemberRow = memo(function MemberRow({
  id,
  name,
  avatarName,
  picture,
  isOnline,
  status,
  role,
  isAdmin,
  height,
  index,
  onPress,
}: Props) {
  const { colors } = useTheme();
  // Also the colour of the dot's border, which makes the dot look cut out of the avatar.
  const ground = colors.background_grouped_secondary;
  // Without `onPress` the button stays for its layout but gives up its role, its fading and its
  // place in the focus order. The separator is left out beneath the last row and beneath a single
  // one, which have the index -1 or none.
  return (
    <View role="listitem">
      <ConversationBaseButton
        index={index}
        {...(onPress ? { onPress: () => onPress(id) } : { role: undefined, activeOpacity: 1, focusable: false })}
        leftContent={
          <View>
            <NameAvatar name={avatarName} picture={picture} size={40} />
            {isOnline !== undefined && (
              <View
                role="img"
                aria-label={isOnline ? 'Online' : 'Offline'}
                style={[styles.dot, { borderColor: ground, backgroundColor: isOnline ? colors.status_success : colors.figure_secondary }]}
              />
            )}
          </View>
        }
        rightContent={
          <View style={styles.end}>
            <QueltText SubheadRegular color={isAdmin ? colors.primary_accent_blue : colors.figure_secondary}>
              {role}
            </QueltText>
            {onPress && (
              <View style={[styles.disc, { backgroundColor: colors.fills_primary }]}>
                <QueltText Caption1Emphasized aria-hidden color={colors.figure_secondary}>
                  {GLYPHS['chevron-right'].char}
                </QueltText>
              </View>
            )}
          </View>
        }
        style={[styles.row, !onPress && styles.still, { height, backgroundColor: ground }]}
      >
        <QueltText BodyRegular numberOfLines={1}>
          {name}
        </QueltText>
        {status !== '' && (
          <QueltText FootnoteRegular numberOfLines={1} color={colors.figure_secondary}>
            {status}
          </QueltText>
        )}
      </ConversationBaseButton>
      {index !== undefined && index !== -1 && <Separator style={styles.line} />}
    </View>
  );
});

/**
 * The 40 in `line` is the size of the avatar and has to change with it. The rows have no vertical
 * padding, since their height is set from outside.
 */
const styles = StyleSheet.create({
  row: { gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: 0 },
  still: { cursor: 'auto' },
  dot: { position: 'absolute', right: -2, bottom: -2, width: 14, height: 14, borderRadius: 7, borderWidth: 2, zIndex: 20 },
  // begins where the names do
  line: { position: 'absolute', left: SPACING_16 + 40 + SPACING_12, right: 0, bottom: 0 },
  end: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8 },
  disc: { width: 24, height: 24, borderRadius: 12, alignItems: 'center', justifyContent: 'center' },
});
