import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useEffect } from 'react';
import { Platform } from 'react-native';
import { DeviceKeys } from '@/features/backup/DeviceKeys';
import { ConversationScreen } from '@/features/conversation/ConversationScreen';
import { MediaPreviewScreen } from '@/features/media-preview/later-preview';
import { useQrConnect } from '@/features/qr-connect/use-qr-connect';
import { SettingScreen } from '@/features/settings/SettingScreen';
import { useMessageLinks } from '@/messaging/links/use-message-links';
import { openBeside } from '@/navigation/open-beside';
import { useWantedConversation } from '@/navigation/open-conversation';
import { ROUTES } from '@/navigation/routes';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { keepLeftPictures } from '@/platform/media/left-pictures';
import { later, loadUnopened } from '@/ui/components/waiting/later';
import { NotificationService } from './NotificationService';
import { Home, SideBySide } from './SideBySide';
import { useFCMTokenManagement } from './use-fcm-token';
import { useNotificationPermission } from './use-notification-permission';

const Stack = createNativeStackNavigator();
const laterScreen: typeof later = (load) => later(load, { isWhole: true });
const beginning = () => import('@/features/new-conversation/all-screens');
const AddConversationMembersScreen = laterScreen(() => beginning().then((loaded) => loaded.AddConversationMembersScreen));
const AddConversationScreen = laterScreen(() => beginning().then((loaded) => loaded.AddConversationScreen));
const AddGroupMembersScreen = laterScreen(() => beginning().then((loaded) => loaded.AddGroupMembersScreen));
const GroupPermissionsScreen = laterScreen(() => beginning().then((loaded) => loaded.GroupPermissionsScreen));
const InviteContactsScreen = laterScreen(() => beginning().then((loaded) => loaded.InviteContactsScreen));
const ManageGroupSettingsScreen = laterScreen(() => beginning().then((loaded) => loaded.ManageGroupSettingsScreen));
const settings = () => import('@/features/settings/further-screens');
const AccountScreen = laterScreen(() => settings().then((loaded) => loaded.AccountScreen));
const AccountSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.AccountSettingsScreen));
const DataSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.DataSettingsScreen));
const DeviceSyncScreen = laterScreen(() => settings().then((loaded) => loaded.DeviceSyncScreen));
const EditBirthdayScreen = laterScreen(() => settings().then((loaded) => loaded.EditBirthdayScreen));
const EditProfileScreen = laterScreen(() => settings().then((loaded) => loaded.EditProfileScreen));
const PhoneSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.PhoneSettingsScreen));
const LastSeenScreen = laterScreen(() => settings().then((loaded) => loaded.LastSeenScreen));
const ProfilePictureSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.ProfilePictureSettingsScreen));
const BioSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.BioSettingsScreen));
const BirthdaySettingsScreen = laterScreen(() => settings().then((loaded) => loaded.BirthdaySettingsScreen));
const CallSettingsScreen = laterScreen(() => settings().then((loaded) => loaded.CallSettingsScreen));
const VoiceMessagesScreen = laterScreen(() => settings().then((loaded) => loaded.VoiceMessagesScreen));
const MessagesScreen = laterScreen(() => settings().then((loaded) => loaded.MessagesScreen));
const InvitesScreen = laterScreen(() => settings().then((loaded) => loaded.InvitesScreen));
const DeleteMessageTimerScreen = laterScreen(() => settings().then((loaded) => loaded.DeleteMessageTimerScreen));
const PrivacySettingsScreen = laterScreen(() => settings().then((loaded) => loaded.PrivacySettingsScreen));
const ProfileBannerScreen = laterScreen(() => settings().then((loaded) => loaded.ProfileBannerScreen));
const StatusScreen = laterScreen(() => settings().then((loaded) => loaded.StatusScreen));
const details = () => import('@/features/conversation-info/all-screens');
const ConversationInfoScreen = laterScreen(() => details().then((loaded) => loaded.ConversationInfoScreen));
const ConversationEditScreen = laterScreen(() => details().then((loaded) => loaded.ConversationEditScreen));
const GroupSettingsPermissionsScreen = laterScreen(() => details().then((loaded) => loaded.GroupSettingsPermissionsScreen));
const ArchivedConversationsScreen = laterScreen(() =>
  import('@/features/home/ArchivedConversationsScreen').then((loaded) => loaded.ArchivedConversationsScreen),
);
const share = () => import('@/features/share/all-screens');
const ForwardToListScreen = laterScreen(() => share().then((loaded) => loaded.ForwardToListScreen));
const ShareTargetScreen = laterScreen(() => share().then((loaded) => loaded.ShareTargetScreen));
const MyQrCodeScreen = laterScreen(() => import('@/features/qr-connect/MyQrCodeScreen').then((loaded) => loaded.MyQrCodeScreen));
const StorageDataScreen = laterScreen(() => import('@/features/backup/StorageDataScreen').then((loaded) => loaded.StorageDataScreen));

/** Apart from the screens, which needn't be drawn for it. */
function Pushes() {
  useFCMTokenManagement();
  useNotificationPermission();
  return null;
}

/** Every signed-in screen, with the tabs at its base. */
export function AppRouter() {
  useWantedConversation();
  useQrConnect();
  useMessageLinks();
  useEffect(loadUnopened, []);
  useEffect(() => void keepLeftPictures().catch((failure) => log.warn('What the camera took last stays where it is:', failure)), []);
  return (
    <>
      <Stack.Navigator
        screenOptions={{ headerShown: false, animation: Platform.OS === 'ios' ? 'slide_from_right' : 'default' }}
        layout={(props) => <SideBySide {...props} />}
        UNSTABLE_router={openBeside}
      >
        <Stack.Screen name={ROUTES.HOME} component={Home} />
        <Stack.Screen name={ROUTES.ARCHIVED_CONVERSATIONS_SCREEN} component={ArchivedConversationsScreen} />
        <Stack.Screen name={ROUTES.CONVERSATION} component={ConversationScreen} />
        <Stack.Screen name={ROUTES.CONVERSATION_INFO_SCREEN} component={ConversationInfoScreen} />
        <Stack.Screen name={ROUTES.CONVERSATION_EDIT_SCREEN} component={ConversationEditScreen} />
        <Stack.Screen name={ROUTES.GROUP_SETTINGS_PERMISSIONS_SCREEN} component={GroupSettingsPermissionsScreen} />
        <Stack.Screen name={ROUTES.ADD_CONVERSATION_SCREEN} component={AddConversationScreen} />
        <Stack.Screen name={ROUTES.ADD_GROUP_MEMBERS_SCREEN} component={AddGroupMembersScreen} />
        <Stack.Screen name={ROUTES.MANAGE_GROUP_SETTINGS_SCREEN} component={ManageGroupSettingsScreen} />
        <Stack.Screen name={ROUTES.GROUP_PERMISSIONS_SCREEN} component={GroupPermissionsScreen} />
        <Stack.Screen name={ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN} component={AddConversationMembersScreen} />
        <Stack.Screen name={ROUTES.INVITE_CONTACTS_SCREEN} component={InviteContactsScreen} />
        <Stack.Screen name={ROUTES.SETTINGS_SCREEN} component={SettingScreen} />
        <Stack.Screen name={ROUTES.ACCOUNT_SETTINGS_SCREEN} component={AccountSettingsScreen} />
        <Stack.Screen name={ROUTES.PRIVACY_SETTINGS_SCREEN} component={PrivacySettingsScreen} />
        <Stack.Screen name={ROUTES.PHONE_SETTINGS_SCREEN} component={PhoneSettingsScreen} />
        <Stack.Screen name={ROUTES.LAST_SEEN_SCREEN} component={LastSeenScreen} />
        <Stack.Screen name={ROUTES.PROFILE_PICTURE_SETTINGS_SCREEN} component={ProfilePictureSettingsScreen} />
        <Stack.Screen name={ROUTES.BIO_SETTINGS_SCREEN} component={BioSettingsScreen} />
        <Stack.Screen name={ROUTES.BIRTHDAY_SETTINGS_SCREEN} component={BirthdaySettingsScreen} />
        <Stack.Screen name={ROUTES.CALL_SETTINGS_SCREEN} component={CallSettingsScreen} />
        <Stack.Screen name={ROUTES.VOICE_MESSAGES_SCREEN} component={VoiceMessagesScreen} />
        <Stack.Screen name={ROUTES.MESSAGES_SCREEN} component={MessagesScreen} />
        <Stack.Screen name={ROUTES.INVITES_SCREEN} component={InvitesScreen} />
        <Stack.Screen name={ROUTES.DELETE_MESSAGE_TIMER_SCREEN} component={DeleteMessageTimerScreen} />
        <Stack.Screen name={ROUTES.DATA_SETTINGS_SCREEN} component={DataSettingsScreen} />
        <Stack.Screen name={ROUTES.DEVICE_SYNC_SCREEN} component={DeviceSyncScreen} />
        <Stack.Screen name={ROUTES.STORAGE_DATA_SCREEN} component={StorageDataScreen} />
        <Stack.Screen name={ROUTES.EDIT_PROFILE_SCREEN} component={EditProfileScreen} />
        <Stack.Screen name={ROUTES.EDIT_BIRTHDAY_SCREEN} component={EditBirthdayScreen} />
        <Stack.Screen name={ROUTES.PROFILE_BANNER_SCREEN} component={ProfileBannerScreen} />
        <Stack.Screen name={ROUTES.ACCOUNT_SCREEN} component={AccountScreen} />
        <Stack.Screen name={ROUTES.STATUS_SCREEN} component={StatusScreen} />
        <Stack.Screen name={ROUTES.MEDIA_PREVIEW_SCREEN} component={MediaPreviewScreen} />
        <Stack.Screen name={ROUTES.MY_QR_CODE_SCREEN} component={MyQrCodeScreen} />
        <Stack.Screen name={ROUTES.FORWARD} component={ForwardToListScreen} options={{ gestureEnabled: true }} />
        <Stack.Screen name={ROUTES.SHARE_TARGET} component={ShareTargetScreen} options={{ gestureEnabled: true }} />
      </Stack.Navigator>
      <DeviceKeys />
      <Pushes />
      {features.notificationService && <NotificationService />}
    </>
  );
}
