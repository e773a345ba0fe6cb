import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { formatTimeOfDay } from '@/chat/formats';
import { useTimeZone } from '@/platform/app/time-zone';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { GLYPHS, QueltText, SPACING_12, SPACING_16, SwipeableListItem, useTheme } from '@/ui/design';
import type { ConversationWithNotifications } from './home-conversations';

type Props = {
  conversation: ConversationWithNotifications;
  /** in milliseconds */
  at: number | null;
  /** beneath the time */
  marks?: ReactNode;
  /** the line beneath the name */
  children: ReactNode;
};

/** What every row of the home list has in common: who it is, and when. */
export function RowFrame({ conversation: { name, avatar }, at, marks, children }: Props) {
  useTimeZone();
  return (
    <>
      <View role="img" aria-label="User avatar" style={styles.avatar}>
        <NameAvatar name={name} picture={avatar} size={AVATAR} />
      </View>
      <View style={styles.texts}>
        <SwipeableListItem.Title>{name}</SwipeableListItem.Title>
        {children}
      </View>
      <View style={styles.end}>
        <SwipeableListItem.Metadata timestamp={at === null ? '' : formatTimeOfDay(at)}>
          <SwipeableListItem.Icon style={styles.marks}>{marks}</SwipeableListItem.Icon>
        </SwipeableListItem.Metadata>
      </View>
    </>
  );
}

/** Says of a hit of the search why it isn't in the list. */
export function ArchiveMark() {
  const { colors } = useTheme();
  return (
    <QueltText Caption1Emphasized role="img" aria-label="Archived" color={colors.figure_secondary}>
      {GLYPHS['archive-fill'].char}
    </QueltText>
  );
}

const AVATAR = 56;

/** The rows end where the search field above them does. */
export const rowPadding = { paddingRight: SPACING_16 };

const styles = StyleSheet.create({
  avatar: { marginRight: SPACING_12 },
  texts: { flex: 1, height: AVATAR, justifyContent: 'center', marginRight: 8 },
  end: { paddingTop: 7 },
  marks: { flexDirection: 'row', alignItems: 'center', gap: 6 },
});
