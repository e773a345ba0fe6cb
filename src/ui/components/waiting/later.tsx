import { type ComponentType, useEffect, useState } from 'react';
import { View } from 'react-native';
import { Button } from '@/ui/design';

/**
 * A screen whose code loads when it is first opened. Call it outside of components, as with any screen. What isn't needed leaves its
 * place empty when the line is down; otherwise there is a button for another try.
 */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>, { isNeeded = true } = {}) {
  let Screen: ComponentType<Props> | undefined;
  return function Later(props: Props) {
    const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Screen ? 'ready' : 'loading');
    useEffect(() => {
      if (state !== 'loading') return;
      load().then(
        (loaded) => {
          Screen = loaded;
          setState('ready');
        },
        () => setState('failed'),
      );
    }, [state]);
    if (Screen) return <Screen {...props} />;
    return (
      <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
        {state === 'failed' && isNeeded && (
          <Button name="Try again" containerStyle={{ flex: 0 }} handlePressButton={() => setState('loading')} />
        )}
      </View>
    );
  };
}
