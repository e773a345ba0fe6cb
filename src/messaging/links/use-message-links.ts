import { useEffect } from 'react';
import { useDeviceListener } from '@/realtime/channels-provider';
import { followMessageLinks } from './follow-message-links';

/** For the whole app, once. */
export function useMessageLinks() {
  const device = useDeviceListener()?.device;
  useEffect(() => (device ? followMessageLinks(device) : undefined), [device]);
}
