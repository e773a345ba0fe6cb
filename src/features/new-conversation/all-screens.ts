// Loaded together: who opens one of them comes to the next.
export { AddConversationMembersScreen } from './AddConversationMembersScreen';
export { AddConversationScreen } from './AddConversationScreen';
export { AddGroupMembersScreen } from './AddGroupMembersScreen';
export { GroupPermissionsScreen } from './GroupPermissionsScreen';
export { InviteContactsScreen } from './InviteContactsScreen';
export { ManageGroupSettingsScreen } from './ManageGroupSettingsScreen';
