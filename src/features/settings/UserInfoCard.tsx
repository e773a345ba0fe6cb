/*
 * Draws the head of a profile page from the user in the chat store, with a green dot on the
 * picture while the status is online. The cover is positioned absolutely and takes no room, so the
 * card's top padding alone places the picture over it.
 */
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { getInitials } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { fullName } from '@/data/people/full-name';
import { ScreenTitle } from '@/ui/components/frames/ScreenTitle';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { QueltText, useTheme } from '@/ui/design';

/** Who is signed in: a cover band with the picture over its lower edge, the name and the handle. */
export function UserInfoCard({ status }: { status: 'online' | 'offline' }) {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  const user = useUser();
  // The empty object stands in while there is no user. The || also passes over an empty name, so
  // the alias comes next and then "User".
  const name = fullName(user ?? {}) || user?.alias || 'User';

  // The band reaches up behind the status bar, yet ends 100 below the card's top whatever the
  // inset: with a top of 47 it starts at -87 and is 187 high.
  return (
    <View style={styles.card}>
      <View style={[styles.cover, { top: -top - 40, height: top + 140, backgroundColor: colors.fill_tertiary }]} />
      <View style={[styles.ring, { borderColor: colors.fill_primary }]}>
        <Avatar size={86} initial={getInitials(name)} backgroundColor={colors.gray_4} isBorderless />
        {status === 'online' && (
          <View
            role="img"
            aria-label="Online"
            style={[styles.dot, { backgroundColor: colors.colors_green, borderColor: colors.fill_primary }]}
          />
        )}
      </View>
      <ScreenTitle title={name} tab="You" Title2_Emphasized numberOfLines={2} style={styles.centred} />
      <QueltText CalloutRegular numberOfLines={1} color={colors.labels_secondary}>
        @{user?.alias || 'user'}
      </QueltText>
    </View>
  );
}

/**
 * The ring's radius of 47 is half of the picture's 86 plus a border of 4 on either side.
 */
const styles = StyleSheet.create({
  card: { alignItems: 'center', alignSelf: 'stretch', paddingTop: 64, gap: 4 },
  cover: { position: 'absolute', left: 0, right: 0 },
  ring: { borderWidth: 4, borderRadius: 47, marginBottom: 8 },
  dot: { position: 'absolute', top: 56, right: -6, width: 16, height: 16, borderRadius: 8, borderWidth: 2, zIndex: 20 },
  centred: { textAlign: 'center', paddingHorizontal: 24 },
});
