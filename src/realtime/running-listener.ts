import { createChatStore } from '@/chat/store/chat-store';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { OwnDevice } from '@/device/own-device';
import { DeviceListener } from './device-listener';

let running: DeviceListener | null = null;

/** For the app with its screens. Gives back the function that ends it. */
export function setRunningListener(listener: DeviceListener): () => void {
  running = listener;
  return () => {
    if (running === listener) running = null;
  };
}

/** Receives for somebody whether the app's screens are there or not. */
export function listenerFor(userId: string, deviceId: string): DeviceListener {
  if (running?.device.isItself(userId, deviceId)) return running;
  return new DeviceListener(new OwnDevice(getPowerSyncInstance(), userId, deviceId, createChatStore(), () => null));
}
