import { Directory, File, type FileHandle, Paths } from 'expo-file-system';
import { Platform } from 'react-native';
import type { Bytes } from '../crypto/crypto.types';
import { pathOfUri, uriOf } from './file-address';
import type { FileSystem } from './file-system.types';

const pathOf = ({ uri }: Directory) => pathOfUri(uri).replace(/\/$/, '');
const documents = pathOf(Paths.document);
const caches = pathOf(Paths.cache);

const at = (path: string) => new File(uriOf(path));
const folderAt = (path: string) => new Directory(uriOf(path));

function makeRoomFor(path: string): File {
  const file = at(path);
  folderAt(path.slice(0, path.lastIndexOf('/'))).create({ intermediates: true, idempotent: true });
  if (file.exists) file.delete();
  return file;
}

export const fileSystem: FileSystem = {
  folders: {
    documents,
    library: Platform.OS === 'ios' ? documents.replace(/\/Documents$/, '/Library') : documents,
    caches,
    temporary: `${caches}/temporary`,
  },
  freeSpace: async () => Paths.availableDiskSpace,
  async sizeOf(path) {
    const file = at(path);
    return file.exists ? file.size : undefined;
  },
  async list(path) {
    const folder = folderAt(path);
    if (!folder.exists) return [];
    return folder.list().flatMap((entry) => (entry instanceof File ? { name: entry.name, size: entry.size } : []));
  },
  async open(path) {
    const file = at(path);
    const handle: FileHandle = file.open();
    return {
      size: file.size,
      read: async (most) => handle.readBytes(most) as Bytes,
      async seek(next) {
        handle.offset = next;
      },
      close: async () => handle.close(),
    };
  },
  async create(path) {
    const file = makeRoomFor(path);
    file.create();
    const handle: FileHandle = file.open();
    return {
      write: async (bytes) => handle.writeBytes(bytes),
      async overwrite(at, bytes) {
        handle.offset = at;
        handle.writeBytes(bytes);
      },
      close: async () => handle.close(),
      async discard() {
        handle.close();
        file.delete();
      },
    };
  },
  async copy(from, to, _, changes = []) {
    const target = makeRoomFor(to);
    await at(from).copy(target);
    if (!changes.length) return;
    const handle = at(to).open();
    for (const change of changes) {
      handle.offset = change.at;
      handle.writeBytes(change.bytes);
    }
    handle.close();
  },
  move: async (from, to) => at(from).move(makeRoomFor(to)),
  async remove(path) {
    const { exists, isDirectory } = Paths.info(at(path).uri);
    if (exists) (isDirectory ? folderAt(path) : at(path)).delete();
  },
};
