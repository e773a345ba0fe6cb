import { useState } from 'react';
import { LocationService } from '@/messaging/places/location-service';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import type { PermissionStatus } from '@/platform/system/permissions.types';
import { positioning } from '@/platform/system/position';
import { useMessageComposerContext } from '../message-composer-context';

const { openSettings } = positioning;

/** Tells why it doesn't work, and leads to where it can be changed, where an app can do that. */
function showWay(title: string, message: string) {
  const open = () => openSettings?.().catch((failure) => log.error('[useLocationShare] Error opening location settings:', failure));
  alerts.show(
    title,
    message,
    openSettings
      ? [
          { text: 'Cancel', style: 'cancel' },
          { text: 'Open Settings', onPress: () => void open() },
        ]
      : undefined,
  );
}

function askForPermission(status: PermissionStatus) {
  const message =
    status === 'blocked'
      ? `Location permission is blocked. Please enable it in ${positioning.settings}.`
      : 'Location permission is required to share your location in chat messages.';
  showWay('Location Permission Required', message);
}

/** Sends where the person is, at once, and tells `onSent`. What they were writing stays. */
export function useLocationShare(onSent?: () => void) {
  const { composer } = useMessageComposerContext();
  const [isLoading, setLoading] = useState(false);

  const share = async () => {
    const known = await positioning.check();
    const status = known === 'denied' ? await positioning.request() : known;
    if (status !== 'granted') return askForPermission(status);
    try {
      const position = await LocationService.getCurrentLocation();
      await composer.sendLocationMessage(await LocationService.createLocationData(position));
      onSent?.();
    } catch (failure) {
      log.error('[useLocationShare] Error getting location:', failure);
      const { message } = failure as Error;
      if (!/unavailable|GPS|location provider/.test(message)) return alerts.show('Location Error', message);
      const explain = () => showWay('Location Services Disabled', 'Please enable location services on your device to share your location.');
      if (openSettings) await openSettings().catch(explain);
      else explain();
    }
  };

  return {
    isEnabled: composer.composerKey !== '' && composer.conversationCount > 0,
    isLoading,
    async handleShareCurrentLocation() {
      // It takes a while, and nobody wants to send it twice.
      if (isLoading) return;
      setLoading(true);
      try {
        await share();
      } catch (failure) {
        log.error('[useLocationShare] Unexpected error in location sharing:', failure);
        alerts.show('Error', 'An unexpected error occurred. Please try again.');
      } finally {
        setLoading(false);
      }
    },
  };
}
