// What the settings lead to, loaded together.
export { AccountScreen } from './AccountScreen';
export { AccountSettingsScreen } from './AccountSettingsScreen';
export { DataSettingsScreen } from './DataSettingsScreen';
export { DeviceSyncScreen } from './DeviceSyncScreen';
export { EditBirthdayScreen } from './EditBirthdayScreen';
export { EditProfileScreen } from './EditProfileScreen';
export { PrivacyChoiceScreen } from './PrivacyChoiceScreen';
export { PrivacySettingsScreen } from './PrivacySettingsScreen';
export { ProfileBannerScreen } from './ProfileBannerScreen';
export { StatusScreen } from './StatusScreen';
