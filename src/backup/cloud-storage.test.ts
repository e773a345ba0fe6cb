/*
 * Checks when somebody is asked to sign in to the cloud, and with which error a failure ends. The
 * tests overwrite members of the shared `cloud` and `features` objects, and ensureCloudAuth
 * remembers a successful sign-in, so all of this is set back after each test. The last test works
 * with freshly loaded modules instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { features } from '@/platform/basics/features';
import { cloud } from '@/platform/outside/cloud-drive';
import type { CloudDrive, GoogleSignIn } from '@/platform/outside/cloud-drive.types';
import { cloudStorage, deleteCloudFile, ensureCloudAuth, getCloudFileInfo, resetCloudAuth } from './cloud-storage';

/**
 * A shallow copy: it brings back replaced members, while a change inside `google` itself would
 * stay. The tests therefore replace `google` as a whole or spy on it.
 */
const realCloud = { ...cloud };

beforeEach(() => {
  Object.assign(features, { cloudBackup: true });
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  Object.assign(cloud, realCloud);
  Object.assign(features, { cloudBackup: false });
  resetCloudAuth();
  vi.restoreAllMocks();
});

test('a build without cloud backup asks nobody; a missing file is gone already', async () => {
  Object.assign(features, { cloudBackup: false });
  Object.assign(cloud, { signIn: 'google' });
  const asked = vi.spyOn(cloud.google, 'hasPlayServices');
  await expect(ensureCloudAuth()).rejects.toMatchObject({ code: 'CLOUD_UNAVAILABLE' });
  expect(asked).not.toHaveBeenCalled();
  await deleteCloudFile('missing');
  await expect(getCloudFileInfo('missing')).rejects.toMatchObject({ code: 'FILE_NOT_FOUND' });
});

test('an iPhone without iCloud says what to do', async () => {
  Object.assign(cloud, { signIn: 'system' });
  // Once, so the call at the end meets the original method: a refusal is not remembered.
  vi.spyOn(cloudStorage(), 'isAvailable').mockResolvedValueOnce(false);
  await expect(ensureCloudAuth()).rejects.toMatchObject({ code: 'ICLOUD_NOT_CONFIGURED' });
  await ensureCloudAuth();
});

test('nobody is shown a list of accounts for what they haven’t asked for', async () => {
  const signIn = vi.fn<GoogleSignIn['signIn']>(async () => 'success');
  const google = { ...realCloud.google, signIn, signInSilently: async () => 'no-saved-credential' as const };
  Object.assign(cloud, { signIn: 'google', google });
  await expect(ensureCloudAuth({ isQuiet: true })).rejects.toMatchObject({ code: 'CLOUD_AUTH_FAILED' });
  expect(signIn).not.toHaveBeenCalled();
  await ensureCloudAuth();
  // Succeeds quietly because the sign-in before it is remembered.
  await ensureCloudAuth({ isQuiet: true });
  expect(signIn).toHaveBeenCalledOnce();
});

const fails: () => Promise<never> = () => Promise.reject(new Error('refused'));

// The case's name, the methods that differ from the usual google object, and the outcome: true, or
// the message of the error.
test.each<[string, Partial<GoogleSignIn>, true | string]>([
  ['a saved account signs in silently', {}, true],
  ['without one the person chooses', { signInSilently: async () => 'no-saved-credential' }, true],
  ['so they do when the saved one is no longer enough', { signInSilently: fails, isSignInRequired: () => true }, true],
  [
    'they may not want to',
    { signInSilently: async () => 'no-saved-credential', signIn: async () => 'cancelled' },
    'Google sign-in was cancelled or failed',
  ],
  ['another failure ends it', { signInSilently: fails }, 'Failed to authenticate with Google'],
  ['so does a device without the services', { hasPlayServices: fails }, 'Google Play Services are not available'],
  ['and an account without a token', { accessToken: async () => '' }, 'Google access token missing (check webClientId & scopes)'],
])('Google Drive: %s', async (_, google, expected) => {
  const options = vi.spyOn(cloudStorage(), 'setOptions');
  Object.assign(cloud, { signIn: 'google', google: { ...realCloud.google, ...google } });
  if (expected === true) {
    await ensureCloudAuth();
    expect(options).toHaveBeenCalledWith({ scope: 'application-data', accessToken: 'access token' });
    // `google` is a copy here, so realCloud keeps its method. The next call passes although this
    // check would now fail: the sign-in is remembered.
    cloud.google.hasPlayServices = fails;
    await ensureCloudAuth();
  } else {
    await expect(ensureCloudAuth()).rejects.toMatchObject({ code: 'CLOUD_AUTH_FAILED', message: expected });
    // After a failure the next call starts anew and succeeds with the usual methods.
    Object.assign(cloud, { google: realCloud.google });
    await ensureCloudAuth();
  }
});

test('an expired sign-in is renewed once, then told', async () => {
  const exists = vi
    .fn<CloudDrive['exists']>()
    .mockRejectedValueOnce(new Error('Could not authenticate with Google Drive'))
    .mockResolvedValueOnce(true);
  const opened = cloud.openDrive();
  vi.resetModules();
  // The new instance reads its own `cloud` and `features`, so these have to be loaded after the
  // reset too; the ones imported at the top would have no effect on it.
  const fresh = await import('./cloud-storage');
  const { cloud: freshCloud } = await import('@/platform/outside/cloud-drive');
  const { features: freshFeatures } = await import('@/platform/basics/features');
  Object.assign(freshFeatures, { cloudBackup: true });
  const token = vi.fn(async () => 'access token');
  Object.assign(freshCloud, {
    signIn: 'google',
    google: { ...freshCloud.google, accessToken: token },
    openDrive: () => ({ ...opened, exists }),
  });
  await fresh.ensureCloudAuth();
  expect(await fresh.cloudStorage().exists('keys')).toBe(true);
  // One token for the sign-in, one for the renewal after the first refusal; then `exists` is asked
  // again and answers true.
  expect(token).toHaveBeenCalledTimes(2);
  exists.mockRejectedValue(new Error('unauthorized'));
  await expect(fresh.cloudStorage().exists('keys')).rejects.toMatchObject({ code: 'CLOUD_AUTH_FAILED' });
  // One more token, not two: a second refusal in a row ends in the error.
  expect(token).toHaveBeenCalledTimes(3);

  // It may be an automatic backup that is refused: nobody is shown a list of accounts for that.
  await fresh.ensureCloudAuth();
  // With no saved credential the renewal could go on only by asking the person, so it fails
  // instead.
  const signIn = vi.fn(async () => 'success' as const);
  Object.assign(freshCloud.google, { signIn, signInSilently: async () => 'no-saved-credential' });
  await expect(fresh.cloudStorage().exists('keys')).rejects.toMatchObject({ code: 'CLOUD_AUTH_FAILED' });
  expect(signIn).not.toHaveBeenCalled();
});
