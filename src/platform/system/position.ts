/*
 * Answers location permission questions and finds the current position through expo-location.
 * Permission answers, checked or asked for, are folded into one status by `statusOf`. A position
 * is sought in steps: location services must be on, a remembered position that is recent enough is
 * taken, and otherwise a fresh one is requested against a timer.
 */
import * as Location from 'expo-location';
import { Linking, Platform } from 'react-native';
import type { PermissionStatus } from './permissions.types';
import { type LocationPermission, PositionError, type Positioning } from './position.types';

type Answer = { granted: boolean; canAskAgain: boolean };
/**
 * `canAskAgain` counts when the permission isn't granted: { granted: false, canAskAgain: false }
 * gives 'blocked', and with true it gives 'denied'.
 */
const statusOf = ({ granted, canAskAgain }: Answer): PermissionStatus => (granted ? 'granted' : canAskAgain ? 'denied' : 'blocked');

/** Android counts either for both. */
const isAskedApart = (kind: LocationPermission) => kind === 'always' && Platform.OS === 'ios';

export const positioning: Positioning = {
  check: async (kind) =>
    statusOf(await (isAskedApart(kind) ? Location.getBackgroundPermissionsAsync() : Location.getForegroundPermissionsAsync())),
  request: async (kind) =>
    statusOf(await (isAskedApart(kind) ? Location.requestBackgroundPermissionsAsync() : Location.requestForegroundPermissionsAsync())),
  async current({ enableHighAccuracy, timeout, maximumAge }) {
    if (!(await Location.hasServicesEnabledAsync())) throw new PositionError(2, 'Location services are off.');
    // A remembered position no older than `maximumAge` ends the call here, before any timer is
    // set.
    const known = await Location.getLastKnownPositionAsync({ maxAge: maximumAge });
    if (known) return known.coords;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // The time runs from here: the two calls above don't count towards `timeout`.
    const late = new Promise<never>((_, failed) => {
      timer = setTimeout(() => failed(new PositionError(3, 'The position took too long.')), timeout);
    });
    const accuracy = enableHighAccuracy ? Location.Accuracy.High : Location.Accuracy.Balanced;
    const position = Location.getCurrentPositionAsync({ accuracy }).catch((failure) => {
      throw new PositionError(0, (failure as Error).message);
    });
    // Losing the race doesn't cancel the request for a position, its result is just ignored.
    return Promise.race([position, late])
      .then(({ coords }) => coords)
      .finally(() => clearTimeout(timer));
  },
  settings: Platform.OS === 'ios' ? 'Settings > Privacy & Security > Location Services' : 'Settings > Apps > Permissions',
  alwaysHint: Platform.OS === 'ios' ? ' Please enable "Always" location permission.' : '',
  openSettings: () =>
    Platform.OS === 'ios' ? Linking.openURL('app-settings:') : Linking.sendIntent('android.settings.LOCATION_SOURCE_SETTINGS'),
};
