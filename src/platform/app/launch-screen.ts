import * as LaunchScreen from 'expo-splash-screen';

/**
 * Nobody waits for the hiding, and its failure is swallowed so that it doesn't end as an unhandled
 * rejection.
 */
export const hideLaunchScreen = () => void LaunchScreen.hideAsync().catch(() => {});
