/*
 * Translates the raw state of the device channel into the status, progress and error that the sync
 * screen shows. The channel owns the transfer; the only state kept here is which of its states has
 * been dismissed.
 */
import { useState } from 'react';
import { type DeviceSyncState, useChannels } from '@/realtime/channels';

export type SyncFromDeviceProgress = { currentBatch: number; totalMessages: number; percentage: number };
export type SyncFromDeviceState = {
  status: 'idle' | 'requesting' | 'syncing' | 'completed' | 'error';
  progress: SyncFromDeviceProgress | null;
  error: string | null;
  sourceDeviceId: string | null;
};

/**
 * Sent along as the reason when cancelling and recognised again at the end of the error, so both
 * uses must share this text.
 */
const BY_USER = 'User cancelled';

/**
 * The order decides when several flags are set: an error beats completion, and completion beats
 * syncing.
 */
function statusOf({ error, isComplete, isSyncing, isRequestingSync, sourceDeviceId }: DeviceSyncState): SyncFromDeviceState['status'] {
  if (error) return error.endsWith(BY_USER) ? 'idle' : 'error';
  if (isComplete) return 'completed';
  if (isSyncing) return 'syncing';
  return isRequestingSync || sourceDeviceId ? 'requesting' : 'idle';
}

/** Devices that don't say how much there is are shown by the number of their batches. */
function progressOf({ batches, totalMessages, unreadable, expectedMessages, isComplete }: DeviceSyncState): SyncFromDeviceProgress {
  // With 150 messages read, 10 unreadable and 400 expected this gives 40. Without an expected
  // number, 3 batches give 30, and the estimate stops at 95.
  const share = expectedMessages ? Math.floor(((totalMessages + unreadable) / expectedMessages) * 100) : Math.min(95, batches * 10);
  // 100 is kept for a completed transfer, even if more messages arrive than expected.
  return { currentBatch: batches, totalMessages, percentage: isComplete ? 100 : Math.min(99, share) };
}

const isRunning = (channel: DeviceSyncState) => ['requesting', 'syncing'].includes(statusOf(channel));

/** The transfer to this device, as its screen shows it. */
export function useDeviceSync() {
  const { syncState: channel, requestCompleteSync, cancelSync } = useChannels().device;
  // The outcome of an earlier transfer isn't shown again.
  const [seen, setSeen] = useState(isRunning(channel) ? null : channel);
  // Compared by identity, so the next state object from the channel is shown again.
  const status = channel === seen ? 'idle' : statusOf(channel);
  const syncState: SyncFromDeviceState =
    status === 'idle'
      ? { status, progress: null, error: null, sourceDeviceId: null }
      : {
          status,
          progress: status === 'requesting' ? null : progressOf(channel),
          error: channel.error,
          sourceDeviceId: channel.sourceDeviceId,
        };
  return {
    syncState,
    isInterrupted: channel.isInterrupted,
    unreadable: channel.unreadable,
    number: channel.number,
    requestSyncFromDevice: requestCompleteSync,
    cancelSync: () => cancelSync(BY_USER),
    resetSync: () => setSeen(channel),
  };
}
