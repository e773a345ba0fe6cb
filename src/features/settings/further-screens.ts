// What the settings lead to, loaded together.
export { AccountScreen } from './AccountScreen';
export { AccountSettingsScreen } from './AccountSettingsScreen';
export { DataSettingsScreen } from './DataSettingsScreen';
export { DeviceSyncScreen } from './DeviceSyncScreen';
export { EditBirthdayScreen } from './EditBirthdayScreen';
export { EditProfileScreen } from './EditProfileScreen';
export { PrivacySettingsScreen } from './PrivacySettingsScreen';
export { ProfileBannerScreen } from './ProfileBannerScreen';
export {
  BioSettingsScreen,
  BirthdaySettingsScreen,
  CallSettingsScreen,
  DeleteMessageTimerScreen,
  InvitesScreen,
  LastSeenScreen,
  MessagesScreen,
  PhoneSettingsScreen,
  ProfilePictureSettingsScreen,
  VoiceMessagesScreen,
} from './privacy-choice-screens';
export { StatusScreen } from './StatusScreen';
