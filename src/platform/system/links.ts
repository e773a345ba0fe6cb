import { Linking } from 'react-native';

/** Links that arrive while the app runs. Gives back the function that ends the listening. */
export const linkEvents = {
  on(listener: (url: string) => void): () => void {
    const subscription = Linking.addEventListener('url', ({ url }) => listener(url));
    return () => subscription.remove();
  },
};

/** The link that the app was started with. */
export const launchLink = (): Promise<string | null> => Linking.getInitialURL();

/** The app's own page in the phone's settings. A browser has none. */
export const openAppSettings = () => void Linking.openSettings().catch(() => {});
