/*
 * Has the body written to a working file and hands over its address; `discard` removes that file
 * after use.
 */
import { fileSystem } from '../disk/file-system';
import type { MakeUploadBody } from './upload-body.types';
import { writeUploadFile } from './upload-file';

export const makeUploadBody: MakeUploadBody = async (...given) => {
  const { target, size } = await writeUploadFile(...given);
  return { data: { uri: `file://${target}` }, size, discard: () => fileSystem.remove(target) };
};
