import { NavigationContext } from '@react-navigation/native';
import { useCallback, useContext, useEffect, useSyncExternalStore } from 'react';
import { useHeadingFocus } from '@/platform/focus/heading-focus';
import { QueltText, type QueltTextProps } from '@/ui/design';

type Navigation = { isFocused(): boolean; addListener(event: 'focus' | 'blur', listener: () => void): () => void };

function useIsInFront(navigation: Navigation | undefined): boolean {
  const follow = useCallback(
    (onChange: () => void) => {
      const ends = [navigation?.addListener('focus', onChange), navigation?.addListener('blur', onChange)];
      return () => {
        for (const end of ends) end?.();
      };
    },
    [navigation],
  );
  return useSyncExternalStore(follow, () => navigation?.isFocused() ?? false);
}

type Props = QueltTextProps & {
  title: string | undefined;
  /** The browser tab's title in place of a person's or group's name: the browser's history would keep that after a sign-out. */
  tab?: string;
};

/** A screen's heading. The browser's tab is called after it, and the focus begins there. */
export function ScreenTitle({ title, tab = title, ...text }: Props) {
  const navigation = useContext(NavigationContext);
  const heading = useHeadingFocus(useIsInFront(navigation));
  useEffect(() => navigation?.setOptions({ title: tab }), [navigation, tab]);
  return (
    <QueltText ref={heading} role="heading" numberOfLines={1} {...text}>
      {title}
    </QueltText>
  );
}
