import { BackHandler } from 'react-native';

/** The phone's back button. The handler that came last is asked first; true ends the question. Gives back the function that ends it. */
export function onBack(handler: () => boolean, _isAboveScreen?: boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', handler);
  return () => subscription.remove();
}

/** For browsers: what is called off there by the Escape key has a button of its own, and the back button leaves it as it is. */
export const onEscape = (_ask: () => boolean) => () => {};
