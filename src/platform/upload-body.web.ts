/*
 * Has the body written to a working file, then gives the file itself as `data` in place of its
 * path.
 */
import { fileAt } from './file-system.web';
import type { MakeUploadBody } from './upload-body.types';
import { writeUploadFile } from './upload-file';

export const makeUploadBody: MakeUploadBody = async (before, path, after) => {
  const { target, ...body } = await writeUploadFile(before, path, after);
  return { ...body, data: await fileAt(target) };
};
