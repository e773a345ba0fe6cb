import { appState } from './app-state';

/** The app's own native modules are found by `requireOptionalNativeModule`, and each tells its events itself. */
export type TellsEvents = { addListener(event: string, listener: () => void): { remove(): void } };

/** Takes what waits for the app: now, and whenever it comes to the front. */
export function takeInFront(take: () => Promise<unknown>): () => void {
  const stop = appState.onChange((state) => state === 'active' && void take());
  void take();
  return stop;
}

/** The same for what an Android module keeps, which also tells by an event that there is something. */
export function takeWhenever(module: TellsEvents, event: string, take: () => Promise<unknown>): () => void {
  const subscription = module.addListener(event, take);
  const stop = takeInFront(take);
  return () => {
    subscription.remove();
    stop();
  };
}
