import { Linking } from 'react-native';

/** Links that arrive while the app runs. Gives back the function that ends the listening. */
export const linkEvents = {
  on(listener: (url: string) => void): () => void {
    const subscription = Linking.addEventListener('url', ({ url }) => listener(url));
    return () => subscription?.remove();
  },
};
