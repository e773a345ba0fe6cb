import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { Platform } from 'react-native';
import { DeviceKeys } from '@/features/backup/DeviceKeys';
import { ConversationScreen } from '@/features/conversation/ConversationScreen';
import { AddConversationScreen } from '@/features/new-conversation/AddConversationScreen';
import { DataSettingsScreen } from '@/features/settings/DataSettingsScreen';
import { SettingScreen } from '@/features/settings/SettingScreen';
import { BottomTabNavigator } from './BottomTabNavigator';
import { ROUTES } from './routes';

const Stack = createNativeStackNavigator();

/** Every signed-in screen, with the tabs at its base. */
export function AppRouter() {
  return (
    <>
      <Stack.Navigator screenOptions={{ headerShown: false, animation: Platform.OS === 'ios' ? 'slide_from_right' : 'default' }}>
        <Stack.Screen name={ROUTES.HOME} component={BottomTabNavigator} />
        <Stack.Screen name={ROUTES.CONVERSATION} component={ConversationScreen} />
        <Stack.Screen name={ROUTES.ADD_CONVERSATION_SCREEN} component={AddConversationScreen} />
        <Stack.Screen name={ROUTES.SETTINGS_SCREEN} component={SettingScreen} />
        <Stack.Screen name={ROUTES.DATA_SETTINGS_SCREEN} component={DataSettingsScreen} />
      </Stack.Navigator>
      <DeviceKeys />
    </>
  );
}
