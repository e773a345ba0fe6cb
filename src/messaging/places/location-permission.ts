/*
 * Reads or requests the location permission through the platform's positioning and turns either
 * answer into a PermissionResult. That result then decides which sentence the person reads. The
 * way to the settings tries the page for location first and the general settings after it.
 */
import { log } from '@/platform/basics/log';
import { type PermissionResult, parsePermissionResult, permissionResult } from '@/platform/system/permission-result';
import { permissions } from '@/platform/system/permissions';
import { positioning } from '@/platform/system/position';
import type { LocationPermission } from '@/platform/system/position.types';

export const LocationPermissionUtil = {
  parsePermissionResult,

  /** Without asking the person. */
  checkLocationPermission: (kind: LocationPermission = 'whenInUse') =>
    permissionResult(positioning.check(kind), '[LocationPermissionUtil] Error checking permission:'),

  requestLocationPermission: (kind: LocationPermission = 'whenInUse') =>
    permissionResult(positioning.request(kind), '[LocationPermissionUtil] Error requesting permission:'),

  // Answers from the 'whenInUse' permission alone, and asks the person nothing.
  checkLocationServicesEnabled: async () => (await LocationPermissionUtil.checkLocationPermission()).isGranted,

  /** Fails only when no settings open at all. */
  async openLocationSettings() {
    try {
      await positioning.openSettings();
    } catch (failure) {
      log.error('[LocationPermissionUtil] Error opening location settings:', failure);
      // The first failure is only logged; the caller sees a rejection just when this second
      // attempt fails too.
      await permissions.openSettings().catch((further) => {
        log.error('[LocationPermissionUtil] Fallback settings also failed:', further);
        throw new Error('Unable to open device settings');
      });
    }
  },

  /** What the person is told when they can't be found. */
  getPermissionErrorMessage({ isGranted, status }: PermissionResult, kind: LocationPermission = 'whenInUse'): string {
    if (isGranted) return '';
    // Tested before the kind, so a blocked 'always' permission also leads to the settings.
    if (status === 'blocked') return `Location permission is blocked. Please enable it in ${positioning.settings}.`;
    if (kind === 'always') return `Background location access is needed for location sharing.${positioning.alwaysHint}`;
    return 'Location permission is required to share your location in chat messages.';
  },
};
