import { BackHandler } from 'react-native';

/** The phone's back button. The handler that came last is asked first; true ends the question. Gives back the function that ends it. */
export function onBack(handler: () => boolean, _isAboveScreen?: boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', handler);
  return () => subscription.remove();
}
