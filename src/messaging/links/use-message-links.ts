/*
 * Runs followMessageLinks for the current device and hands its result to React as the effect's
 * cleanup.
 */
import { useEffect } from 'react';
import { useOwnDevice } from '@/device/device-provider';
import { followMessageLinks } from './follow-message-links';

/** For the whole app, once. */
export function useMessageLinks() {
  const device = useOwnDevice();
  useEffect(() => (device ? followMessageLinks(device) : undefined), [device]);
}
