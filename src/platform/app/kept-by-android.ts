import { appState } from './app-state';

/** The app's own native modules are found by `requireOptionalNativeModule`, and each tells its events itself. */
export type TellsEvents = { addListener(event: string, listener: () => void): { remove(): void } };

/** Takes what an Android module keeps for the app: now, at the module's event, and whenever the app comes to the front. */
export function takeWhenever(module: TellsEvents, event: string, take: () => Promise<unknown>): () => void {
  const subscription = module.addListener(event, take);
  const stop = appState.onChange((state) => state === 'active' && void take());
  void take();
  return () => {
    subscription.remove();
    stop();
  };
}
