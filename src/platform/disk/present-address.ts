import { Platform } from 'react-native';
import { fileSystem } from './file-system';

/** Where an iPhone keeps an app's files. */
const HOME = /^(file:\/\/)?\/(?:[^/]+\/)*Containers\/Data\/Application\/[^/]+(?=\/)/;
const home = fileSystem.folders.documents.replace(/\/Documents$/, '');

/** iOS gives the app another folder with each update: what was kept by its address or path lies at the same place below the new one. */
export const presentAddress = (address: string) =>
  Platform.OS === 'ios' && home ? address.replace(HOME, (_, scheme = '') => scheme + home) : address;
