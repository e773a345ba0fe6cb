// Loaded together: the first leads to the others.

export { ConversationEditScreen } from './ConversationEditScreen';
export { ConversationInfoScreen } from './ConversationInfoScreen';
export { GroupSettingsPermissionsScreen } from './GroupSettingsPermissionsScreen';
