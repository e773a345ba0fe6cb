import { PortalHost, PortalProvider } from '@gorhom/portal';
import type { ReactNode } from 'react';
import { Frame } from '@/app/Frame';

/** What every themed piece stands in: `render(piece, { wrapper: Kit })`. Screens need more, see screen-kit.tsx. */
export const Kit = ({ children }: { children?: ReactNode }) => (
  <Frame>
    <PortalProvider>
      {children}
      <PortalHost name="message-portal" />
    </PortalProvider>
  </Frame>
);
