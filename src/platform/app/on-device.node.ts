import { AsyncLocalStorage } from 'node:async_hooks';

const running = new AsyncLocalStorage<string>();

/** Lets a test have several devices in one process: what the task reads and stores belongs to the named one. */
export const onDevice = <Result>(deviceId: string, task: () => Result): Result => running.run(deviceId, task);

export const thisDevice = () => running.getStore() ?? 'node-device';

/** The entries of one store, a set of them for each device. */
export function entriesByDevice() {
  const devices = new Map<string, Map<string, string>>();
  return () => {
    const entries = devices.get(thisDevice()) ?? new Map<string, string>();
    devices.set(thisDevice(), entries);
    return entries;
  };
}
