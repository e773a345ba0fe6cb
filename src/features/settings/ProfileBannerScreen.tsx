import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { fullName } from '@/data/people/full-name';
import { Touchable } from '@/platform/screen/touchable';
import { CardHeading } from '@/ui/components/rows/CardHeading';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { Banner } from './Banner';
import { NotKeptNote, SettingsFrame } from './SettingsFrame';

const COLORS = ['#0A84FF', '#5E5CE6', '#FF375F', '#FF9500', '#32D74B', '#FFD60A', '#64D2FF', '#BF5AF2', '#FF453A', '#30D158'];
const APPLIED_AFTER_MS = 500;

export function ProfileBannerScreen() {
  const { colors } = useTheme();
  const { userData, setUserData } = useGlobalState();
  const [chosen, choose] = useState(COLORS[0]);

  // Applied also when the screen is left at once.
  const handleColorSubmit = (coverPicture: string) => {
    setTimeout(() => setUserData((userData) => ({ ...userData, coverPicture })), APPLIED_AFTER_MS);
  };

  return (
    <SettingsFrame title="Profile Banner">
      <NotKeptNote />
      <View style={styles.preview}>
        <Banner color={chosen} height={200} />
        <QueltText Title2_Emphasized numberOfLines={2} style={styles.name}>
          {fullName(userData) || userData.alias}
        </QueltText>
      </View>
      <View style={{ gap: 8 }}>
        <CardHeading>Pick from collection</CardHeading>
        <View role="radiogroup" style={styles.tiles}>
          {COLORS.map((color, at) => (
            <Touchable
              key={color}
              role="radio"
              aria-checked={color === chosen}
              aria-label={`Colour ${at + 1}`}
              onPress={() => {
                choose(color);
                handleColorSubmit(color);
              }}
              style={[styles.tile, { backgroundColor: color }]}
            >
              {color === chosen && (
                <View style={[styles.badge, { backgroundColor: colors.blue, borderColor: colors.white }]}>
                  <QueltText Caption2Emphasized color={colors.white}>
                    {GLYPHS.checkmark.char}
                  </QueltText>
                </View>
              )}
            </Touchable>
          ))}
        </View>
      </View>
    </SettingsFrame>
  );
}

const styles = StyleSheet.create({
  preview: { gap: 8 },
  name: { textAlign: 'center' },
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  tile: { flexBasis: '45%', flexGrow: 1, aspectRatio: 2.27, borderRadius: 8 },
  badge: {
    position: 'absolute',
    top: 8,
    right: 8,
    width: 24,
    height: 24,
    borderRadius: 12,
    borderWidth: 2,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
