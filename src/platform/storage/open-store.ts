import { type Configuration, createMMKV } from 'react-native-mmkv';
import { once } from '../basics/once';
import { fileSystem } from '../disk/file-system';

const { documents, library } = fileSystem.folders;

/** The key-value stores lie apart from what a person saved: an iPhone shows its documents in the Files app. */
export const storesFolder = `${library}/mmkv`;

/** The package makes its usual folder all the same; empty, it would only puzzle. */
const tidyDocuments = once(() => (documents === library ? undefined : fileSystem.remove(`${documents}/mmkv`).catch(() => {})));

export function openStore(settings: Omit<Configuration, 'path'>) {
  const store = createMMKV({ ...settings, path: storesFolder });
  void tidyDocuments();
  return store;
}
