import { DeviceEventEmitter } from 'react-native';
import { appState } from './app-state';

/** Takes what an Android module keeps for the app: now, at the module's event, and whenever the app comes to the front. */
export function takeWhenever(event: string, take: () => Promise<unknown>): () => void {
  const subscription = DeviceEventEmitter.addListener(event, take);
  const stop = appState.onChange((state) => state === 'active' && void take());
  void take();
  return () => {
    subscription.remove();
    stop();
  };
}
