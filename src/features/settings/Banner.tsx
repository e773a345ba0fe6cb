import type { ReactNode } from 'react';
import { type ColorValue, StyleSheet, View } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { getInitials } from '@/chat/people-names';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { useTheme } from '@/ui/design';

type Props = { color: ColorValue | undefined; height: number; children?: ReactNode };

/** The band at the top of a profile, with the person's picture over its lower edge. */
export function Banner({ color, height, children }: Props) {
  const { colors } = useTheme();
  const { userData } = useGlobalState();
  return (
    <View>
      <View style={[styles.band, { height, backgroundColor: color }]}>{children}</View>
      <View style={[styles.ring, { borderColor: colors.white, backgroundColor: colors.gray_4 }]}>
        <Avatar
          size={96}
          profilePicture={userData.profilePicture}
          initial={getInitials(userData.firstName) + getInitials(userData.lastName)}
          backgroundColor={colors.gray_4}
          isBorderless
        />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  band: { borderRadius: 16 },
  ring: { alignSelf: 'center', marginTop: -50, borderWidth: 4, borderRadius: 52 },
});
