/*
 * Joins this device's sync topic and gathers what the listener knows about syncing into one value
 * for the channels context. The parts live in separate stores of the listener, each read with
 * useStore, and the fixed stores of this module take their place while there is no listener.
 */
import { useCallback, useMemo } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { Topic } from '@/line/topic-registry';
import { useTopic } from '@/line/use-topic';
import { type ChannelsContextValue, noChannels } from './channels';
import type { DeviceListener } from './device-listener';
import { deviceSyncTopic } from './own-devices/device-sync';

/** as long as the device isn't known yet */
const none = {
  state: createStore(() => noChannels.device),
  sync: createStore(() => noChannels.device.syncState),
  progress: createStore(() => noChannels.device.publishProgress),
  isFull: createStore(() => false),
};

export function useDeviceSyncChannel(listener: DeviceListener | null): ChannelsContextValue['device'] {
  const follow = useCallback((topic: Topic) => void listener?.followDevice(topic), [listener]);
  // Hooks have to run on every render, so a missing listener is met with another store and not
  // with a skipped call.
  const isFull = useStore(listener?.incoming.isFull ?? none.isFull);
  // With isFull true the topic is undefined, the same as without a listener.
  const { isJoined } = useTopic(listener && !isFull ? deviceSyncTopic(listener.device.deviceId) : undefined, follow);
  const others = listener?.deviceSync;
  const { error, onlineDevices } = useStore(others?.state ?? none.state);
  const syncState = useStore(others?.receiver.state ?? none.sync);
  const publishProgress = useStore(others?.publisher.progress ?? none.progress);

  // These depend on others alone: a step in the progress makes a new value below but leaves the
  // three functions the same.
  const operations = useMemo(
    () => ({
      requestCompleteSync: (targetDeviceId: string) => void others?.receiver.request(targetDeviceId),
      cancelSync: (reason: string) => others?.receiver.cancel(reason),
      refreshOnlineDevices: () => void others?.refreshOnlineDevices(),
    }),
    [others],
  );
  return useMemo(
    () => ({ isConnected: isJoined, error, syncState, publishProgress, onlineDevices, ...operations }),
    [isJoined, error, syncState, publishProgress, onlineDevices, operations],
  );
}
