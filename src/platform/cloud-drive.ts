import type { Cloud } from './cloud-drive.types';

/** This build has no cloud drive, as its feature switch says. Whoever asks all the same is refused. */
const refuse = async (): Promise<never> => {
  throw new Error('This build has no cloud drive.');
};

const isIos = process.env.EXPO_OS === 'ios';

export const cloud: Cloud = {
  provider: isIos ? 'icloud' : 'google-drive',
  signIn: isIos ? 'system' : process.env.EXPO_OS === 'android' ? 'google' : 'none',
  google: {
    hasPlayServices: refuse,
    signInSilently: refuse,
    signIn: refuse,
    isSignInRequired: () => false,
    accessToken: refuse,
  },
  openDrive: () => ({
    isAvailable: async () => false,
    exists: refuse,
    stat: refuse,
    list: refuse,
    createFolder: refuse,
    upload: refuse,
    download: refuse,
    remove: refuse,
    setOptions() {},
  }),
};
