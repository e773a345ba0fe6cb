import { PortalHost, PortalProvider } from '@gorhom/portal';
import type { ReactNode } from 'react';
import { GestureHandlerRootView } from '@/platform/motion/gestures';
import { FontProvider, ThemeContext } from '@/ui/design';
import { AppThemeContext } from '@/ui/design/theme/app-theme';

const FONTS = { regular: 'Quelt-Regular', medium: 'Quelt-Medium', bold: 'Quelt-Bold', regularItalic: 'Quelt-Regular' };

/** What every themed piece stands in: `render(piece, { wrapper: Kit })`. */
export const Kit = ({ children }: { children?: ReactNode }) => (
  <GestureHandlerRootView style={{ flex: 1 }}>
    <ThemeContext>
      <AppThemeContext>
        <FontProvider fonts={FONTS}>
          <PortalProvider>
            {children}
            <PortalHost name="message-portal" />
          </PortalProvider>
        </FontProvider>
      </AppThemeContext>
    </ThemeContext>
  </GestureHandlerRootView>
);
