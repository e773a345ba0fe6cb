import { type ReactNode, useEffect } from 'react';
import { events } from '@/platform/basics/events';
import { isId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { chatNotifications } from '@/platform/system/chat-notifications';
import { launchLink } from '@/platform/system/links';
import { pushMessages } from '@/platform/system/push-messages';
import { conversationIn } from './conversation-link';
import { followLink } from './follow-link';
import { openConversation } from './open-conversation';

/** The server writes what a notification leads to: a conversation, and nothing that begins by itself. */
function handleBackgroundNavigation(url: string) {
  const conversationId = conversationIn(url);
  if (conversationId) openConversation(conversationId, 'deeplink');
  else log.warn('[DeeplinkProvider] Could not parse conversation ID from URL:', url);
}

/** Holds no screen state and may be called anywhere. @public */
export const useDeeplink = () => ({ handleBackgroundNavigation });

async function followLaunchLink() {
  try {
    const pressed = await pushMessages.launchAddress();
    if (pressed) return handleBackgroundNavigation(pressed);
    const url = await launchLink();
    if (url) followLink(url);
  } catch (failure) {
    log.error('[App] Error in getInitialURL:', failure);
  }
}

/** Leads to what the app was opened for: by a link, or by a notification that was pressed. Links that come later go by linking.ts. */
export function DeeplinkProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    void followLaunchLink();
    const ends = [
      events.on('backgroundNotificationNavigation', handleBackgroundNavigation),
      chatNotifications.onOpened((conversationId) => isId(conversationId) && openConversation(conversationId, 'deeplink')),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return children;
}
