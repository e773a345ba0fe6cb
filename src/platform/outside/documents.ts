/*
 * Opens files in other apps and saves copies where the person finds them. Opening goes through the
 * system's viewer and falls back on the app's native module if there is one; text on Android goes
 * straight to that module. Saving copies into the documents folder on iOS, while elsewhere the
 * person picks a folder and the file is written there in slices.
 */
import { viewDocument } from '@react-native-documents/viewer';
import { requireOptionalNativeModule } from 'expo';
import { Directory, type File } from 'expo-file-system';
import { Platform } from 'react-native';
import { uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { freeName } from '../disk/free-name';
import type { Documents } from './documents.types';

/** The app's own way to another app, for types that the system's viewer doesn't know. */
type FileIntentModule = { openFileWithIntent(address: string, name: string, mimeType: string): Promise<void> };
const intents = requireOptionalNativeModule<FileIntentModule>('FileIntentModule');

const isText = (name: string, mimeType: string) =>
  /text\/|json|xml/.test(mimeType) || /\.(txt|md|markdown|json|xml|html?|csv)$/i.test(name);

const SLICE = 1 << 20;

/** A file in a folder of other apps can't be copied to, only written. */
async function writeInto(target: File, path: string) {
  const source = await fileSystem.open(path);
  try {
    for (let left = source.size; left > 0; ) {
      const slice = await source.read(Math.min(SLICE, left));
      // An empty read would leave the count as it is, and the loop would never end.
      if (!slice.length) throw new Error('The file became shorter while it was read.');
      // Only before the first slice does `left` equal the size, so that one starts the file and
      // later ones are added to it.
      target.write(slice, { append: left < source.size });
      left -= slice.length;
    }
  } finally {
    await source.close();
  }
}

export const documents: Documents = {
  mayHaveMoved: Platform.OS === 'ios',
  windowFor: () => undefined,
  async open({ path, name, mimeType }) {
    const address = uriOf(path);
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
      // No size means that no file has this name yet.
      const free = await freeName(name, async (candidate) => (await fileSystem.sizeOf(`${folder}/${candidate}`)) !== undefined);
      await fileSystem.copy(path, `${folder}/${free}`);
      return 'Files app';
    }
    const folder = await Directory.pickDirectoryAsync().catch((failure) => {
      // Closing the picker is an answer, not a failure: save then gives undefined.
      if (failure.code === 'ERR_PICKER_CANCELLED') return undefined;
      throw failure;
    });
    if (!folder) return undefined;
    // The system itself finds a name that is free there.
    const target = folder.createFile(name, mimeType);
    try {
      await writeInto(target, path);
    } catch (failure) {
      // Else a partial copy would stay in the person's folder under the name of a whole one.
      target.delete();
      throw failure;
    }
    return folder.name;
  },
};
