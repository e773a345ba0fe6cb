import { useCallback, useMemo } from 'react';
import { type ChannelsContextValue, noChannels } from './channels';
import type { DeviceListener } from './device-listener';
import { deviceSyncTopic } from './device-sync';
import type { Topic } from './topic-registry';
import { useTopic } from './use-topic';

export function useDeviceSyncChannel(listener: DeviceListener | null): ChannelsContextValue['device'] {
  const follow = useCallback((topic: Topic) => void listener?.followDevice(topic), [listener]);
  const { isJoined } = useTopic(listener ? deviceSyncTopic(listener.device.deviceId) : undefined, follow);
  return useMemo(() => ({ ...noChannels.device, isConnected: isJoined }), [isJoined]);
}
