import { GoogleSignin, isErrorWithCode, statusCodes } from '@react-native-google-signin/google-signin';
import { CloudStorage, CloudStorageProvider, CloudStorageScope } from 'react-native-cloud-storage';
import type { Cloud } from './cloud-drive.types';
import { features } from './features';
import { fileSystem } from './file-system';

const isIos = process.env.EXPO_OS === 'ios';
const local = (path: string) => `${fileSystem.folders.temporary}/${path}`;
/** The package gives up after 3 seconds unless it is told otherwise, and a whole history takes longer. */
const TIMEOUT_MS = 30 * 60_000;

if (features.cloudBackup && !isIos)
  GoogleSignin.configure({
    scopes: ['https://www.googleapis.com/auth/drive.appdata'],
    webClientId: process.env.EXPO_PUBLIC_GOOGLE_WEB_CLIENT_ID ?? '',
    offlineAccess: true,
  });

let tokenInUse = '';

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
    return {
      isAvailable: () => drive.isCloudAvailable(),
      exists: (path) => drive.exists(path),
      async stat(path) {
        const { size, birthtimeMs, mtimeMs } = await drive.stat(path);
        return { size, createdMs: birthtimeMs, modifiedMs: mtimeMs };
      },
      list: (folder) => drive.readdir(folder),
      createFolder: (folder) => drive.mkdir(folder),
      upload: (path, localPath, mimeType) => drive.uploadFile(path, local(localPath), { mimeType }),
      async download(path, localPath) {
        // iCloud first fetches what lies only with Apple.
        if (isIos) await drive.triggerSync(path);
        await drive.downloadFile(path, local(localPath));
      },
      remove: (path) => drive.unlink(path),
      setOptions: ({ accessToken }) =>
        drive.setProviderOptions(
          isIos
            ? { scope: CloudStorageScope.AppData }
            : { scope: CloudStorageScope.AppData, accessToken, strictFilenames: false, timeout: TIMEOUT_MS },
        ),
    };
  },
};
