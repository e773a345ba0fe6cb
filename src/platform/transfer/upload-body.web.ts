/*
 * Orders the body as file work, which writes it to a working file, and hands over the file found
 * at the resulting path. `discard` removes it by that path.
 */
import { fileSystem } from '../disk/file-system';
import { fileAt } from '../disk/file-system.web';
import { orderFileWork } from '../disk/file-work.web';
import type { MakeUploadBody } from './upload-body.types';

export const makeUploadBody: MakeUploadBody = async (before, path, after, onProgress) => {
  const { target, size } = (await orderFileWork({ name: 'body', given: [before, path, after] }, onProgress)) as {
    target: string;
    size: number;
  };
  return { data: await fileAt(target), size, discard: () => fileSystem.remove(target) };
};
