import { GoogleSignin, isErrorWithCode, statusCodes } from '@react-native-google-signin/google-signin';
import { requireOptionalNativeModule } from 'expo';
import { CloudStorage, CloudStorageProvider, CloudStorageScope } from 'react-native-cloud-storage';
import { clock, wait, withinTime } from '../basics/clock';
import { features } from '../basics/features';
import { log } from '../basics/log';
import { fileSystem } from '../disk/file-system';
import type { Cloud } from './cloud-drive.types';

const isIos = process.env.EXPO_OS === 'ios';
const local = (path: string) => `${fileSystem.folders.temporary}/${path}`;
/** The package gives up after 3 seconds unless it is told otherwise, and a whole history takes longer. */
const TIMEOUT_MS = 30 * 60_000;
/** Somebody who has just chosen a passphrase waits for this one. */
const SMALL_BYTES = 1 << 20;
const SMALL_TIMEOUT_MS = 2 * 60_000;

if (features.cloudBackup && !isIos)
  GoogleSignin.configure({
    scopes: ['https://www.googleapis.com/auth/drive.appdata'],
    webClientId: process.env.EXPO_PUBLIC_GOOGLE_WEB_CLIENT_ID ?? '',
  });

let tokenInUse = '';

/** Until a file is on this iPhone, iCloud has another one in its place. */
const standInOf = (path: string) => path.replace(/[^/]*$/, '.$&.icloud');
const nameOf = (name: string) => /^\.(.+)\.icloud$/.exec(name)?.[1] ?? name;

/** Ends when the file is here. */
async function fetchFromICloud(drive: CloudStorage, path: string, patienceMs = TIMEOUT_MS) {
  await drive.triggerSync(path);
  for (const end = clock.now() + patienceMs; !(await drive.exists(path)); await wait(500))
    if (clock.now() > end) throw new Error('iCloud takes too long to bring the file: no connection?');
}

/** What is put into iCloud's folder lies on this iPhone alone until the system has carried it up. */
type CloudUpload = { stateOf(path: string): Promise<'waiting' | 'uploaded' | 'full'> };
const iCloudUpload = requireOptionalNativeModule<CloudUpload>('CloudUpload');

/** Ends when no other device misses the file. */
async function leaveToICloud(path: string, patienceMs: number, proceed?: () => void) {
  for (const end = clock.now() + patienceMs; ; await wait(500)) {
    const state = await iCloudUpload?.stateOf(path);
    if (state === 'uploaded') return;
    if (state === 'full') throw new Error('There is no space left in your iCloud.');
    if (clock.now() > end) throw new Error('iCloud takes too long to take the file: no connection?');
    proceed?.();
  }
}

export const cloud: Cloud = {
  provider: isIos ? 'icloud' : 'google-drive',
  signIn: isIos ? 'system' : 'google',
  google: {
    hasPlayServices: async () => void (await GoogleSignin.hasPlayServices({ showPlayServicesUpdateDialog: true })),
    signInSilently: async () => ((await GoogleSignin.signInSilently()).type === 'success' ? 'success' : 'no-saved-credential'),
    signIn: async () => ((await GoogleSignin.signIn()).type === 'success' ? 'success' : 'cancelled'),
    isSignInRequired: (failure) => isErrorWithCode(failure) && failure.code === statusCodes.SIGN_IN_REQUIRED,
    async accessToken() {
      // Else Google hands out the same token again, also when it has expired.
      if (tokenInUse) await GoogleSignin.clearCachedAccessToken(tokenInUse);
      tokenInUse = (await GoogleSignin.getTokens()).accessToken;
      return tokenInUse;
    },
  },
  openDrive() {
    const drive = new CloudStorage(isIos ? CloudStorageProvider.ICloud : CloudStorageProvider.GoogleDrive);
    const placeOf = async (path: string) => (!isIos || (await drive.exists(path)) ? path : standInOf(path));
    const put = (path: string, localPath: string, mimeType: string) => drive.uploadFile(path, local(localPath), { mimeType });
    const patienceFor = async (localPath: string) =>
      ((await fileSystem.sizeOf(local(localPath))) ?? 0) > SMALL_BYTES ? TIMEOUT_MS : SMALL_TIMEOUT_MS;
    /** The package never gives up on a request once it has made another one. */
    const putIntoGoogleDrive = async (path: string, localPath: string, mimeType: string) =>
      withinTime(
        put(path, localPath, mimeType),
        await patienceFor(localPath),
        'Google Drive takes too long to take the file: no connection?',
      );
    async function download(path: string, localPath: string, patienceMs?: number) {
      if (isIos) await fetchFromICloud(drive, path, patienceMs);
      // The folder must be there, and the file must not.
      await (await fileSystem.create(local(localPath))).discard();
      await drive.downloadFile(path, local(localPath));
    }
    async function uploadToICloud(path: string, localPath: string, mimeType: string, proceed?: () => void) {
      const patienceMs = await patienceFor(localPath);
      const earlier = `${localPath}.earlier`;
      const isThere = await drive.exists(await placeOf(path));
      if (isThere) await download(path, earlier, patienceMs);
      try {
        await put(path, localPath, mimeType);
        await leaveToICloud(path, patienceMs, proceed);
      } catch (failure) {
        // Else it would reach the cloud later all the same.
        await (isThere ? put(path, earlier, mimeType) : drive.unlink(path)).catch((left) =>
          log.warn('[cloud] A file stays in iCloud:', left),
        );
        throw failure;
      } finally {
        await fileSystem.remove(local(earlier));
      }
    }
    return {
      isAvailable: () => drive.isCloudAvailable(),
      exists: async (path) => drive.exists(await placeOf(path)),
      async stat(path) {
        const place = await placeOf(path);
        const { size, birthtimeMs, mtimeMs } = await drive.stat(place);
        // Google counts in texts, and "9" is more than "10" there.
        return { size: place === path ? Number(size) : undefined, createdMs: birthtimeMs, modifiedMs: mtimeMs };
      },
      async list(folder) {
        // iCloud says of a missing folder only that it can't be read.
        if (isIos && folder && !(await drive.exists(folder))) throw new Error(`Folder not found: ${folder}`);
        return (await drive.readdir(folder)).map(nameOf);
      },
      createFolder: (folder) => drive.mkdir(folder),
      upload: isIos ? uploadToICloud : putIntoGoogleDrive,
      download: (path, localPath) => download(path, localPath),
      remove: async (path) => drive.unlink(await placeOf(path)),
      setOptions: ({ accessToken }) =>
        drive.setProviderOptions(
          isIos
            ? { scope: CloudStorageScope.AppData }
            : { scope: CloudStorageScope.AppData, accessToken, strictFilenames: false, timeout: TIMEOUT_MS },
        ),
    };
  },
};
