import { wait } from '../basics/clock';
import { log } from '../basics/log';
import { keyValue } from '../storage/key-value';
import { alerts } from '../system/alerts';
import type { AlertButton } from '../system/alerts.types';
import { type PermissionResult, parsePermissionResult, permissionResult } from '../system/permission-result';
import { permissions } from '../system/permissions';
import { nativeCalls } from './native-calls';

export const MicrophonePermissionUtil = {
  parsePermissionResult,
  checkMicrophonePermission: () =>
    permissionResult(permissions.check('microphone'), '[MicrophonePermissionUtil] Error checking permission:'),
  requestMicrophonePermission: () =>
    permissionResult(permissions.request('microphone'), '[MicrophonePermissionUtil] Error requesting permission:'),
  async openMicrophoneSettings() {
    try {
      await permissions.openSettings();
    } catch (failure) {
      log.error('[MicrophonePermissionUtil] Error opening settings:', failure);
      throw new Error('Unable to open device settings');
    }
  },
  getPermissionErrorMessage({ isGranted, status }: PermissionResult) {
    if (isGranted) return '';
    if (status === 'unavailable') return 'No microphone was found.';
    if (status !== 'blocked') return 'Microphone permission is required to record voice messages.';
    return `Microphone permission is blocked. Please enable it in ${permissions.microphoneSettings}.`;
  },
};

const openSettings = () =>
  void MicrophonePermissionUtil.openMicrophoneSettings().catch((failure) =>
    log.error('[useCallPermissions] Error opening settings:', failure),
  );

/** Leads from an alert to where the microphone can be allowed, where an app can do that. */
export const settingsButtons = (): AlertButton[] => [
  { text: permissions.canOpenSettings ? 'Cancel' : 'OK', style: 'cancel' },
  ...(permissions.canOpenSettings ? [{ text: 'Open Settings', onPress: openSettings }] : []),
];

const showBlocked = () =>
  alerts.show(
    'Microphone Permission Required',
    `Microphone access is blocked. Please enable it in ${permissions.microphoneSettings}.`,
    settingsButtons(),
  );

const showMissing = (found: PermissionResult) =>
  alerts.show('Microphone Access Required', MicrophonePermissionUtil.getPermissionErrorMessage(found), settingsButtons());

const ASKED = 'askedForCalls';

/** Asked once, before the first call can come: on a locked phone nobody sees the question, and the call would be lost. */
export async function askBeforeCalls() {
  if (!(nativeCalls.system || nativeCalls.foregroundService) || (await keyValue.read(ASKED))) return;
  const { isGranted, canAskAgain } = await MicrophonePermissionUtil.checkMicrophonePermission();
  if (!isGranted && canAskAgain) await MicrophonePermissionUtil.requestMicrophonePermission();
  await keyValue.write(ASKED, 'yes');
}

async function checkAndRequestMicrophonePermission(): Promise<boolean> {
  let found = await MicrophonePermissionUtil.checkMicrophonePermission();
  if (!found.isGranted && found.canAskAgain) {
    found = await MicrophonePermissionUtil.requestMicrophonePermission();
    if (found.isGranted) await wait(permissions.settleMs);
  }
  if (found.status === 'blocked') showBlocked();
  if (found.status === 'unavailable') showMissing(found);
  return found.isGranted;
}

/** Asks for what a call needs, the microphone first. False leaves the call unmade. */
export async function checkAndRequestCallPermissions(needsCamera: boolean): Promise<boolean> {
  if (!(await checkAndRequestMicrophonePermission())) return false;
  if (!needsCamera) return true;
  // Without a look before: Android takes a question that was only closed for a final no until it is asked again.
  return (await permissionResult(permissions.request('camera'), '[iOS Permission] Error requesting camera permission:')).isGranted;
}
