import { type ComponentType, useEffect, useState } from 'react';
import { Platform, View } from 'react-native';
import { whenIdle } from '@/platform/basics/clock';
import { ActionButton } from '../buttons/ActionButton';
import { ScreenHeader } from '../frames/ScreenFrame';

/** the screens that nobody has opened yet */
const unopened = new Set<() => Promise<void>>();
/** Wait until the app has started. */
const START_MS = 4000;

/**
 * Browsers only: loads the code of all other screens in idle time, one after the other, so that they open without a connection too.
 * Returns its cleanup.
 */
export function loadUnopened() {
  if (Platform.OS !== 'web') return;
  const next = () => {
    const [load] = unopened;
    // A failure ends the round: the rest is loaded when it is opened.
    if (load) whenIdle(() => load().then(next, () => {}));
  };
  const start = setTimeout(next, START_MS);
  return () => clearTimeout(start);
}

/**
 * A screen whose code loads when it is first opened. Call it outside of components, as with any screen. What isn't needed leaves its
 * place empty when the line is down; otherwise there is a button for another try, and from what fills the whole screen a way back.
 */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>, { isNeeded = true, isWhole = false } = {}) {
  let Screen: ComponentType<Props> | undefined;
  const loadOnce = async () => {
    Screen ??= await load();
    unopened.delete(loadOnce);
  };
  unopened.add(loadOnce);
  return function Later(props: Props) {
    const [state, setState] = useState<'loading' | 'failed' | 'ready'>(Screen ? 'ready' : 'loading');
    useEffect(() => {
      if (state !== 'loading') return;
      loadOnce().then(
        () => setState('ready'),
        () => setState('failed'),
      );
    }, [state]);
    if (Screen) return <Screen {...props} />;
    return (
      <View style={{ flex: 1 }}>
        {isWhole && <ScreenHeader backgroundColor="transparent" />}
        <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
          {state === 'failed' && isNeeded && <ActionButton title="Try again" onPress={() => setState('loading')} />}
        </View>
      </View>
    );
  };
}
