/*
 * Answers permission questions in a browser, where asking for the camera or microphone means
 * opening it for a moment.
 */
import type { Permission, PermissionStatus, Permissions } from './permissions.types';

const wanted = { camera: { video: true }, microphone: { audio: true } };

/** Some browsers don't tell before they are asked. */
async function check(permission: Permission): Promise<PermissionStatus> {
  if (permission === 'photos' || permission === 'storage') return 'granted';
  // Browsers leave `mediaDevices` out on pages without a secure context.
  if (!navigator.mediaDevices) return 'unavailable';
  // A browser that doesn't know the name rejects; like "prompt", that ends as "denied", which may
  // still be asked.
  const answer = await navigator.permissions.query({ name: permission as PermissionName }).catch(() => undefined);
  return answer?.state === 'granted' ? 'granted' : answer?.state === 'denied' ? 'blocked' : 'denied';
}

export const permissions: Permissions = {
  check,
  async request(permission) {
    const known = await check(permission);
    if (known !== 'denied' || permission === 'photos' || permission === 'storage') return known;
    try {
      const stream = await navigator.mediaDevices.getUserMedia(wanted[permission]);
      // The stream served only to raise the question; left running, it would keep the device in
      // use.
      for (const track of stream.getTracks()) track.stop();
      return 'granted';
    } catch (failure) {
      if ((failure as DOMException).name === 'NotFoundError') return 'unavailable';
      // Whoever only closed the question can be asked again.
      const now = await check(permission);
      // Permission may be there and opening still fail. "granted" would then mislead, so "denied"
      // lets the caller try again.
      return now === 'granted' ? 'denied' : now;
    }
  },
  microphoneSettings: "the browser's settings for this page",
  settleMs: 0,
  canOpenSettings: false,
  async openSettings() {
    throw new Error('A page cannot open the settings of its browser.');
  },
};
