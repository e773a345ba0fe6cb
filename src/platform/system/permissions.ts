import { getRecordingPermissionsAsync, requestRecordingPermissionsAsync } from 'expo-audio';
import {
  getCameraPermissionsAsync,
  getMediaLibraryPermissionsAsync,
  requestCameraPermissionsAsync,
  requestMediaLibraryPermissionsAsync,
} from 'expo-image-picker';
import { Linking, Platform } from 'react-native';
import type { Permission, PermissionStatus, Permissions } from './permissions.types';

type Answer = { granted: boolean; canAskAgain: boolean; accessPrivileges?: 'all' | 'limited' | 'none' };

const questions: Record<Permission, { check(): Promise<Answer>; request(): Promise<Answer> }> = {
  camera: { check: getCameraPermissionsAsync, request: requestCameraPermissionsAsync },
  microphone: { check: getRecordingPermissionsAsync, request: requestRecordingPermissionsAsync },
  photos: { check: () => getMediaLibraryPermissionsAsync(), request: () => requestMediaLibraryPermissionsAsync() },
};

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
