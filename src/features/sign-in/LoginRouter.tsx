import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { ROUTES } from '@/navigation/routes';
import { LandingScreen } from './LandingScreen';
import { LoginScreen } from './LoginScreen';

const Stack = createNativeStackNavigator();

export function LoginRouter() {
  return (
    <Stack.Navigator screenOptions={{ headerShown: false }}>
      <Stack.Screen name={ROUTES.LANDINGSCREEN} component={LandingScreen} />
      <Stack.Screen name={ROUTES.LOGIN} component={LoginScreen} />
    </Stack.Navigator>
  );
}
