/*
 * Brings the answers of several system libraries into one form, `Answer`, and from there into one
 * status. `questions` holds a check and a request for each permission, and `statusOf` translates
 * both alike.
 */
import { getRecordingPermissionsAsync, requestRecordingPermissionsAsync } from 'expo-audio';
import {
  getCameraPermissionsAsync,
  getMediaLibraryPermissionsAsync,
  requestCameraPermissionsAsync,
  requestMediaLibraryPermissionsAsync,
} from 'expo-image-picker';
import { Linking, PermissionsAndroid, Platform } from 'react-native';
import type { Permission, PermissionStatus, Permissions } from './permissions.types';

type Answer = { granted: boolean; canAskAgain: boolean; accessPrivileges?: 'all' | 'limited' | 'none' };

const GRANTED: Answer = { granted: true, canAskAgain: false };
const WRITING = 'android.permission.WRITE_EXTERNAL_STORAGE';
/** Since Android 10 an app adds files to the common folders without asking. */
const mustAskToWrite = Platform.OS === 'android' && Platform.Version < 29;

const questions: Record<Permission, { check(): Promise<Answer>; request(): Promise<Answer> }> = {
  camera: { check: getCameraPermissionsAsync, request: requestCameraPermissionsAsync },
  microphone: { check: getRecordingPermissionsAsync, request: requestRecordingPermissionsAsync },
  photos: { check: () => getMediaLibraryPermissionsAsync(), request: () => requestMediaLibraryPermissionsAsync() },
  storage: {
    // This check only says yes or no, so a refusal counts as one that can still be asked:
    // "blocked" can come only from `request`.
    check: async () => (mustAskToWrite ? { granted: await PermissionsAndroid.check(WRITING), canAskAgain: true } : GRANTED),
    async request() {
      const answer = mustAskToWrite ? await PermissionsAndroid.request(WRITING) : 'granted';
      // Besides "granted" and "denied" Android may answer "never_ask_again", which gives false
      // twice and so ends as "blocked".
      return { granted: answer === 'granted', canAskAgain: answer === 'denied' };
    },
  },
};

/**
 * The order matters: limited access to photos can come with `granted` set and would otherwise pass
 * for full access. `canAskAgain` counts only when nothing was granted.
 */
const statusOf = ({ granted, canAskAgain, accessPrivileges }: Answer): PermissionStatus =>
  accessPrivileges === 'limited' ? 'limited' : granted ? 'granted' : canAskAgain ? 'denied' : 'blocked';

export const permissions: Permissions = {
  check: async (permission) => statusOf(await questions[permission].check()),
  request: async (permission) => statusOf(await questions[permission].request()),
  microphoneSettings: Platform.OS === 'ios' ? 'Settings > Privacy & Security > Microphone' : 'Settings > Apps > Permissions',
  settleMs: Platform.OS === 'ios' ? 500 : 0,
  canOpenSettings: true,
  openSettings: () => (Platform.OS === 'ios' ? Linking.openURL('app-settings:') : Linking.openSettings()),
};
