import { pushMessages } from '../system/push-messages';
import { readSetting } from './read-setting';
import { isSet } from './settings';

/** The optional features of this build. */
export const features = {
  media: isSet(process.env.EXPO_PUBLIC_FEATURE_MEDIA),
  gifs: isSet(process.env.EXPO_PUBLIC_FEATURE_GIFS),
  cloudBackup: isSet(process.env.EXPO_PUBLIC_FEATURE_CLOUD_BACKUP || readSetting('mivra-cloud-backup')),
  notificationService: isSet(process.env.EXPO_PUBLIC_FEATURE_NOTIFICATIONS || readSetting('mivra-notifications')),
  contactDiscovery: false,
} as const;

/** Whether this build knows a push messaging service. */
export const isPushAvailable = () => pushMessages.isAvailable();
