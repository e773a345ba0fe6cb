import { useState } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { useChannels } from '@/realtime/channels';
import { Blank } from '@/ui/components/waiting/Blank';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { useTheme } from '@/ui/design';
import { DeviceList } from './DeviceList';
import { deviceDisplayName } from './device-display-name';
import { SettingsFrame } from './SettingsFrame';
import { SyncConfirmation } from './SyncConfirmation';
import { SyncOutcome, SyncProgress } from './SyncViews';
import { useDeviceSync } from './use-device-sync';
import { useDevices } from './use-devices';

/** The person's own devices, and the way to bring the messages of one of them over to this one. */
export function DeviceSyncScreen() {
  const sync = useDeviceSync();
  return (
    <SettingsFrame title="Devices" onLeave={() => sync.syncState.status === 'syncing' && sync.cancelSync()}>
      <Content sync={sync} />
    </SettingsFrame>
  );
}

function Content({ sync }: { sync: ReturnType<typeof useDeviceSync> }) {
  const { colors } = useTheme();
  const { devices, loading } = useDevices(useUser()?.id ?? '');
  const { publishProgress: sending } = useChannels().device;
  const [selectedId, setSelectedId] = useState<string>();
  const { status, progress, error, sourceDeviceId } = sync.syncState;
  const selected = devices.find(({ deviceId }) => deviceId === selectedId);

  if (loading) return <Waiting text="Loading devices..." />;
  if (!devices.length)
    return <Blank glyph="laptop-phone" title="No Devices Found" text="You don't have any other devices registered yet." />;
  if (sending.isPublishing)
    return (
      <SyncProgress
        title="Sending Messages"
        percentage={sending.percentage}
        lines={[`Batch ${sending.batchesSent} of ${sending.totalBatches}`, `${sending.messagesSent} / ${sending.totalMessages} messages`]}
      />
    );
  if (status === 'requesting' || status === 'syncing')
    return (
      <SyncProgress
        title={sync.isInterrupted ? 'Connecting again...' : status === 'requesting' ? 'Requesting Sync...' : 'Receiving Messages'}
        percentage={progress?.percentage}
        lines={
          progress
            ? [`Batch ${progress.currentBatch} - ${progress.totalMessages} messages received`]
            : [
                'Your other device may ask you to agree first.',
                ...(sync.number ? ['Only agree if it shows the same number:', ...sync.number.split('\n')] : []),
              ]
        }
        onCancel={sync.cancelSync}
      />
    );
  if (status === 'completed')
    return (
      <SyncOutcome
        glyph="checkmark-circle-fill"
        color={colors.colors_green}
        title="Sync Complete!"
        text={`${progress?.totalMessages ?? 0} messages synced`}
        note={sync.unreadable ? `${sync.unreadable} couldn’t be opened and were left out.` : undefined}
        button="Done"
        goesBack
        onPress={sync.resetSync}
      />
    );
  if (status === 'error')
    return (
      <SyncOutcome
        glyph="exclamation-mark-circle-fill"
        color={colors.colors_red}
        title="Sync Failed"
        text={error ?? ''}
        button="Try Again"
        onPress={() => (sourceDeviceId ? sync.requestSyncFromDevice(sourceDeviceId) : sync.resetSync())}
      />
    );
  return (
    <>
      <DeviceList devices={devices} selectedId={selectedId} onSelect={({ deviceId }) => setSelectedId(deviceId)} />
      {selected && (
        <SyncConfirmation
          device={deviceDisplayName(selected)}
          onCancel={() => setSelectedId(undefined)}
          onStart={() => {
            setSelectedId(undefined);
            sync.requestSyncFromDevice(selected.deviceId);
          }}
        />
      )}
    </>
  );
}
