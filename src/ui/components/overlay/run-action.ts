import { log } from '@/platform/basics/log';

/** Starts what a button stands for. Its failure is the caller's and must not keep the menu or dialog around the button on screen. */
export async function runAction({ label, onPress }: { label: string; onPress: () => unknown }) {
  try {
    await onPress();
  } catch (failure) {
    log.error(`The action "${label}" failed:`, failure);
  }
}
