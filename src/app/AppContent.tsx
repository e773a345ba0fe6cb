import { PortalHost } from '@gorhom/portal';
import { DefaultTheme, NavigationContainer } from '@react-navigation/native';
import { type ReactNode, useEffect, useState } from 'react';
import { StatusBar } from 'react-native';
import { initialChatState } from '@/chat/store/chat-state';
import { ChatStoreProvider, createChatStore } from '@/chat/store/chat-store';
import { NEW_SHARE_KEY } from '@/chat/store/composer-keys';
import type { PowerSyncInstance } from '@/data/database';
import { CallHost } from '@/features/calls/CallHost';
import { useMessageService } from '@/messaging/use-message-service';
import { leadToStanding, linking } from '@/navigation/linking';
import { navigationRef } from '@/navigation/navigation-ref';
import { ShareTargetService } from '@/navigation/share-target-service';
import { tabTitle } from '@/navigation/tab-title';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { keptAcrossReload } from '@/platform/app/reload';
import { leaveByKey } from '@/platform/focus/leave-by-key';
import { useTheme } from '@/ui/design';
import { AppNavigator } from './AppNavigator';
import { Providers } from './Providers';

// From the first ready on, services outside screens may navigate, also while the splash shows.
const handleNavigationReady = () => {
  navigationRef.isReady = () => true;
};

leaveByKey(() => {
  const canLeave = navigationRef.isReady() && navigationRef.canGoBack();
  if (canLeave) navigationRef.goBack();
  return canLeave;
});

/** What was written without a connection leaves as soon as there is one, whatever screen the person is on. */
function Outgoing() {
  useMessageService();
  return null;
}

function Navigation({ children }: { children: ReactNode }) {
  const { colors, colorScheme } = useTheme();
  const theme = { ...DefaultTheme, dark: colorScheme === 'dark', colors: { ...DefaultTheme.colors, background: colors.surface_elevated } };
  return (
    <NavigationContainer
      ref={navigationRef}
      theme={theme}
      linking={linking}
      documentTitle={{ formatter: tabTitle }}
      onReady={handleNavigationReady}
      onUnhandledAction={leadToStanding}
    >
      <StatusBar
        translucent
        backgroundColor={colors.surface_elevated}
        barStyle={colorScheme === 'light' ? 'dark-content' : 'light-content'}
      />
      {children}
    </NavigationContainer>
  );
}

/** What belongs to a screen for sharing or forwarding is gone with it. */
const ofConversations = <Value,>(composers: Record<string, Value>): [string, Value][] =>
  Object.entries(composers).filter(([key]) => !key.startsWith(NEW_SHARE_KEY));

function startChatStore() {
  const store = createChatStore({ ...initialChatState, ...keptAcrossReload.take() });
  keptAcrossReload.follow(() => {
    const { composerTexts, composerMedia, composerReplyContext, composerEditContext } = store.getState();
    // What has no metadata yet is still being copied, and that ends with the page.
    const here = ofConversations(composerMedia).map(([key, media]) => [key, media.filter(({ metadata }) => metadata)]);
    return {
      composerTexts: Object.fromEntries(ofConversations(composerTexts)),
      composerMedia: Object.fromEntries(here),
      composerReplyContext,
      composerEditContext,
    };
  });
  return store;
}

export function AppContent({ powerSyncInstance }: { powerSyncInstance: PowerSyncInstance }) {
  const [chatStore] = useState(startChatStore);
  useEffect(() => {
    const shares = ShareTargetService.getInstance();
    shares.initialize();
    return shares.cleanup;
  }, []);
  return (
    <Providers
      powerSyncInstance={powerSyncInstance}
      store={chatStore}
      onTop={
        <ChatStoreProvider store={chatStore}>
          <CallHost />
        </ChatStoreProvider>
      }
    >
      <Navigation>
        <AppNavigator onAuthInitialized={hideLaunchScreen} />
        <PortalHost name="message-portal" />
      </Navigation>
      <Outgoing />
    </Providers>
  );
}
