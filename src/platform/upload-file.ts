import { fileSystem } from './file-system';
import { newId } from './ids';
import { base64Length, base64Pieces } from './upload-pieces';

/** Each write has its price. */
const SLICE = 3 << 18;

/** Writes the body to a working file: the system sends that on its own. */
export async function writeUploadFile(before: string, path: string, after: string) {
  const target = `${fileSystem.folders.temporary}/upload-${newId()}`;
  const file = await fileSystem.create(target);
  const write = (text: string) => file.write(new TextEncoder().encode(text));
  try {
    await write(before);
    for await (const piece of base64Pieces(path, SLICE)) await write(piece);
    await write(after);
  } catch (failure) {
    await file.discard();
    throw failure;
  }
  await file.close();
  const size = new TextEncoder().encode(before + after).length + base64Length((await fileSystem.sizeOf(path)) ?? 0);
  return { target, size, discard: () => fileSystem.remove(target) };
}
