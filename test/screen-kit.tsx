import { PortalHost } from '@gorhom/portal';
import type { ReactNode } from 'react';
import { Frame } from '@/app/Frame';
import { Providers } from '@/app/Providers';
import type { ChatUser } from '@/chat/store/chat-state';
import { createChatStore } from '@/chat/store/chat-store';
import { getPowerSyncInstance } from '@/data/power-sync-manager';

/** What every screen stands in, as in the app, with the store that it reads. Without an id nobody is signed in. */
export function screenKit(userId?: string) {
  const store = createChatStore();
  if (userId) store.getState().setUser({ id: userId } as ChatUser);
  const wrapper = ({ children }: { children?: ReactNode }) => (
    <Frame>
      <Providers powerSyncInstance={getPowerSyncInstance()} store={store}>
        {children}
        <PortalHost name="message-portal" />
      </Providers>
    </Frame>
  );
  return { store, wrapper };
}
