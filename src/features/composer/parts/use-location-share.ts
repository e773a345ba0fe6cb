/*
 * Offers one action that checks the permission, finds the position and sends it through the
 * composer of the surrounding context. A missing permission and switched-off location services
 * both lead towards the settings, while other failures are shown as text. A loading flag spans the
 * whole course, from the permission check to the last message.
 */
import { useState } from 'react';
import { LocationPermissionUtil } from '@/messaging/places/location-permission';
import { LocationService } from '@/messaging/places/location-service';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { permissions } from '@/platform/system/permissions';
import { useMessageComposerContext } from '../message-composer-context';

/**
 * Taken out of their object, these are called without it, so they must not rely on `this`.
 */
const { checkLocationPermission, requestLocationPermission, openLocationSettings, getPermissionErrorMessage } = LocationPermissionUtil;

/** Tells why it doesn't work, and leads to where it can be changed, where an app can do that. */
function showWay(title: string, message: string) {
  // The button drops the promise, so a failure has to be caught and logged here.
  const open = () => openLocationSettings().catch((failure) => log.error('[useLocationShare] Error opening location settings:', failure));
  alerts.show(
    title,
    message,
    permissions.canOpenSettings
      ? [
          { text: 'Cancel', style: 'cancel' },
          { text: 'Open Settings', onPress: () => void open() },
        ]
      : undefined,
  );
}

/** Sends where the person is, at once, and tells `onSent`. What they were writing stays. */
export function useLocationShare(onSent?: () => void) {
  const { composer } = useMessageComposerContext();
  const [isLoading, setLoading] = useState(false);

  const share = async () => {
    const known = await checkLocationPermission();
    // When the system can't be asked again, the first answer stands and is judged below.
    const found = known.canAskAgain ? await requestLocationPermission() : known;
    if (!found.isGranted) return showWay('Location Permission Required', getPermissionErrorMessage(found));
    try {
      const position = await LocationService.getCurrentLocation();
      // `onSent` is called only if the composer reports a truthy result, so a send that was
      // declined without an error doesn't count as sent.
      if (await composer.sendLocationMessage(await LocationService.createLocationData(position))) onSent?.();
    } catch (failure) {
      log.error('[useLocationShare] Error getting location:', failure);
      const message = (failure as Error)?.message || 'Failed to get current location';
      // The match respects letter case: "GPS is off" goes on to the settings, while "gps is off"
      // is shown as an ordinary error.
      if (!/unavailable|GPS|location provider/.test(message)) return alerts.show('Location Error', message);
      const explain = () => showWay('Location Services Disabled', 'Please enable location services on your device to share your location.');
      // The settings are opened directly where possible; the explanation appears if that fails or
      // the platform can't do it.
      if (permissions.canOpenSettings) await openLocationSettings().catch(explain);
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
        // Catches what `share` leaves uncaught, such as a failure of the permission check, which
        // happens before its own `try`.
        log.error('[useLocationShare] Unexpected error in location sharing:', failure);
        alerts.show('Error', 'An unexpected error occurred. Please try again.');
      } finally {
        // Also runs after a failure, so that the button can be used again.
        setLoading(false);
      }
    },
  };
}
