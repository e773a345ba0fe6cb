import { createStackNavigator } from '@react-navigation/stack';
import { ROUTES } from '@/navigation/routes';
import { LandingScreen } from './LandingScreen';
import { LoginScreen } from './LoginScreen';

const Stack = createStackNavigator();

export function LoginRouter() {
  return (
    <Stack.Navigator screenOptions={{ headerShown: false }}>
      <Stack.Screen name={ROUTES.LANDINGSCREEN} component={LandingScreen} />
      <Stack.Screen name={ROUTES.LOGIN} component={LoginScreen} />
    </Stack.Navigator>
  );
}
