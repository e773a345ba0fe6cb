/*
 * Shows an empty view while a screen loads, then the screen itself, or a button to try again if
 * loading failed.
 */
import { type ComponentType, useEffect, useState } from 'react';
import { View } from 'react-native';
import { Button } from '@/ui/design';

/** A screen whose code loads when it is first opened. Call it outside of components, as with any screen. */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  // Shared by every mount of one wrapper, so later openings render at once without loading. A
  // wrapper made during a render would start with this empty each time.
  let Screen: ComponentType<Props> | undefined;
  return function Later(props: Props) {
    const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Screen ? 'ready' : 'loading');
    // The button sets the state back to loading, which runs this effect and the loader again.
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
        {state === 'failed' && <Button name="Try again" containerStyle={{ flex: 0 }} handlePressButton={() => setState('loading')} />}
      </View>
    );
  };
}
