/*
 * Shows samples of the interface one topic at a time, below a row of chips that choose the topic
 * or switch the theme. The topic modules export objects of components, merged here into one table
 * whose keys are both the chip labels and the type of the chosen topic. Gallery sets up what the
 * samples need around them: the app's providers with a signed-in store, a navigation container,
 * the fonts and a portal host.
 */
import { PortalHost } from '@gorhom/portal';
import { NavigationContainer } from '@react-navigation/native';
import { useFonts } from 'expo-font';
import { useEffect, useState } from 'react';
import { ScrollView, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { createChatStore } from '@/chat/store/chat-store';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, useTheme } from '@/ui/design';
import { fontFiles } from '@/ui/design/typography/font-files';
import { Frame } from '../Frame';
import { Providers } from '../Providers';
import { baseTopics } from './base-topics';
import { person } from './chat-samples';
import { chatTopics } from './chat-topics';
import { componentTopics } from './component-topics';
import { kitTopics } from './kit-topics';
import { overlayTopics } from './overlay-topics';

/**
 * The order of the spreads is the order of the chips. Topic names must differ between modules,
 * since a later entry replaces an earlier one of the same name.
 */
const topics = { ...chatTopics, ...componentTopics, ...overlayTopics, ...kitTopics, ...baseTopics };
type Topic = keyof typeof topics;

function Pages() {
  const { colors, toggleTheme } = useTheme();
  const { top, bottom } = useSafeAreaInsets();
  // Also the key of the lower ScrollView, so another topic mounts a new one that starts at the
  // top.
  const [topic, setTopic] = useState<Topic>('Messages');
  // Capitalised because JSX takes a lower-case name for a built-in element.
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

/**
 * The session's user has the id that the samples' own messages carry as sender.
 */
function somebody() {
  const store = createChatStore();
  store.getState().setSession({ token: '', refreshToken: '', user: person });
  return store;
}

/** Every piece of the interface in every state, for those who build it. Part of the development build only. */
export function Gallery() {
  const [hasFonts] = useFonts(fontFiles);
  // `somebody` is handed over uncalled, so React calls it at mount and later renders keep the same
  // store.
  const [store] = useState(somebody);
  useEffect(hideLaunchScreen, []);
  return (
    <Frame>
      <Providers powerSyncInstance={getPowerSyncInstance()} store={store}>
        <NavigationContainer>
          {hasFonts && <Pages />}
          <PortalHost name="message-portal" />
        </NavigationContainer>
      </Providers>
    </Frame>
  );
}
