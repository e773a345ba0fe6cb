import { viewDocument } from '@react-native-documents/viewer';
import { Directory, File } from 'expo-file-system';
import { NativeModules, Platform } from 'react-native';
import type { Documents } from './documents.types';
import { addressOfFile } from './file-address';
import { fileSystem } from './file-system';
import { freeName } from './free-name';

/** The app's own way to another app, for types that the system's viewer doesn't know. */
type FileIntentModule = { openFileWithIntent(address: string, name: string, mimeType: string): Promise<void> };
const intents: FileIntentModule | undefined = NativeModules.FileIntentModule;

const isText = (name: string, mimeType: string) =>
  /text\/|json|xml/.test(mimeType) || /\.(txt|md|markdown|json|xml|html?|csv)$/i.test(name);

export const documents: Documents = {
  async open({ path, name, mimeType }) {
    const address = addressOfFile(path);
    if (Platform.OS === 'android' && intents && isText(name, mimeType)) return intents.openFileWithIntent(address, name, mimeType);
    try {
      await viewDocument({ uri: address, mimeType, headerTitle: name, grantPermissions: 'read' });
    } catch (failure) {
      if (!intents) throw failure;
      await intents.openFileWithIntent(address, name, mimeType);
    }
  },
  async save({ path, name, mimeType }) {
    if (Platform.OS === 'ios') {
      const folder = fileSystem.folders.documents;
      const free = await freeName(name, async (candidate) => (await fileSystem.sizeOf(`${folder}/${candidate}`)) !== undefined);
      await fileSystem.copy(path, `${folder}/${free}`);
      return 'Files app';
    }
    const folder = await Directory.pickDirectoryAsync();
    const taken = new Set(folder.list().map((entry) => entry.name));
    const target = folder.createFile(await freeName(name, async (candidate) => taken.has(candidate)), mimeType);
    await new File(addressOfFile(path)).copy(target);
    return folder.name;
  },
};
