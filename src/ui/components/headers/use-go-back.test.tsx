/*
 * Runs `useGoBack` in a real stack navigator and checks both sides of its rule: the function does
 * nothing once its screen has been left, and goes back while that screen is in front.
 */
import { createNavigationContainerRef, NavigationContainer } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { Text } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { useGoBack } from './use-go-back';

type Screens = { home: undefined; slow: undefined; next: undefined };
const Stack = createNativeStackNavigator<Screens>();

test('work that ends after the person has left its screen closes no other one', async () => {
  const navigation = createNavigationContainerRef<Screens>();
  let endWork = () => {};
  const Slow = () => {
    // Hands the function out to the test. After the screen is gone the variable still holds that
    // screen's function, just as unfinished work would.
    endWork = useGoBack();
    return <Text>Slow</Text>;
  };
  await render(
    <NavigationContainer ref={navigation}>
      <Stack.Navigator screenOptions={{ headerShown: false }}>
        <Stack.Screen name="home">{() => <Text>Home</Text>}</Stack.Screen>
        <Stack.Screen name="slow" component={Slow} />
        <Stack.Screen name="next">{() => <Text>Next</Text>}</Stack.Screen>
      </Stack.Navigator>
    </NavigationContainer>,
    { wrapper: Kit },
  );
  const shown = () => navigation.getCurrentRoute()?.name;
  navigation.navigate('slow');
  await expect.element(page.getByText('Slow')).toBeVisible();
  navigation.goBack();
  navigation.navigate('next');
  await expect.element(page.getByText('Next')).toBeVisible();
  // The stack is now home and next, so going back would be possible; only the focus check prevents
  // it.
  endWork();
  expect(shown()).toBe('next');

  // The counterpart: a newly opened slow screen is in front, and the same call does close it.
  // Without this, a function that never did anything would pass.
  navigation.goBack();
  navigation.navigate('slow');
  await expect.element(page.getByText('Slow')).toBeVisible();
  endWork();
  expect(shown()).toBe('home');
});
