import { PortalHost, PortalProvider } from '@gorhom/portal';
import { useFonts } from 'expo-font';
import { useEffect, useState } from 'react';
import { ScrollView, View } from 'react-native';
import { initialWindowMetrics, SafeAreaProvider, useSafeAreaInsets } from 'react-native-safe-area-context';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { GestureHandlerRootView } from '@/platform/motion/gestures';
import { Touchable } from '@/platform/screen/touchable';
import { OverlayProvider } from '@/ui/components/overlay/overlay';
import { FontProvider, QueltText, ThemeContext, useTheme } from '@/ui/design';
import { AppThemeContext } from '@/ui/design/theme/app-theme';
import { fontFiles } from '@/ui/design/typography/font-files';
import { baseTopics } from './base-topics';
import { componentTopics } from './component-topics';
import { kitTopics } from './kit-topics';
import { overlayTopics } from './overlay-topics';

const topics = { ...componentTopics, ...overlayTopics, ...kitTopics, ...baseTopics };
type Topic = keyof typeof topics;

const FONTS = { regular: 'Quelt-Regular', medium: 'Quelt-Medium', bold: 'Quelt-Bold', regularItalic: 'Quelt-Regular' };

function Pages() {
  const { colors, toggleTheme } = useTheme();
  const { top, bottom } = useSafeAreaInsets();
  const [topic, setTopic] = useState<Topic>('Headers');
  const Shown = topics[topic];
  return (
    <View style={{ flex: 1, paddingTop: top, backgroundColor: colors.surface_elevated }}>
      <ScrollView
        horizontal
        showsHorizontalScrollIndicator={false}
        style={{ flexGrow: 0 }}
        contentContainerStyle={{ paddingHorizontal: 8 }}
      >
        <Chip name="Light / dark" onPress={toggleTheme} />
        {(Object.keys(topics) as Topic[]).map((name) => (
          <Chip key={name} name={name} isChosen={name === topic} onPress={() => setTopic(name)} />
        ))}
      </ScrollView>
      <ScrollView
        key={topic}
        contentContainerStyle={{ flexDirection: 'row', flexWrap: 'wrap', gap: 32, padding: 16, paddingBottom: bottom + 48 }}
      >
        <Shown />
      </ScrollView>
    </View>
  );
}

function Chip({ name, isChosen = false, onPress }: { name: string; isChosen?: boolean; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <Touchable onPress={onPress} style={{ paddingHorizontal: 8, paddingVertical: 12 }}>
      <QueltText SubheadEmphasized color={isChosen ? colors.labels_primary : colors.colors_blue}>
        {name}
      </QueltText>
    </Touchable>
  );
}

/** Every piece of the interface in every state, for those who build it. Part of the development build only. */
export function Gallery() {
  const [hasFonts] = useFonts(fontFiles);
  useEffect(hideLaunchScreen, []);
  return (
    <SafeAreaProvider initialMetrics={initialWindowMetrics}>
      <GestureHandlerRootView style={{ flex: 1 }}>
        <ThemeContext>
          <AppThemeContext>
            <FontProvider fonts={FONTS}>
              <OverlayProvider>
                <PortalProvider>
                  {hasFonts && <Pages />}
                  <PortalHost name="message-portal" />
                </PortalProvider>
              </OverlayProvider>
            </FontProvider>
          </AppThemeContext>
        </ThemeContext>
      </GestureHandlerRootView>
    </SafeAreaProvider>
  );
}
