/*
 * Runs getPdfThumbnail against the file system with the page drawing mocked, and counts the
 * drawings to tell a fresh picture from a stored one.
 */
import { expect, it, vi } from 'vitest';
import { fileSystem } from '@/platform/disk/file-system';
import { getPdfThumbnail } from './pdf-thumbnail';

const drawPdfPage = vi.hoisted(() => vi.fn());
vi.mock('@/platform/media/pdf-page', () => ({ drawPdfPage }));

const write = async (path: string) => (await fileSystem.create(path)).close();

it('a page that could not be drawn is tried again, a drawn one is not, unless its picture is gone', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const pdf = `${fileSystem.folders.documents}/plan.pdf`;
  expect(await getPdfThumbnail(pdf)).toBeUndefined();
  await write(pdf);
  drawPdfPage.mockRejectedValueOnce(new Error('no memory')).mockImplementation(async (_, target) => {
    // The picture must really be written: the next request finds it by its size on disk, not by
    // what the drawing returned.
    await write(target);
    return target;
  });
  expect(await getPdfThumbnail(pdf)).toBeUndefined();
  const picture = await getPdfThumbnail(`file://${pdf}`);
  expect(picture).toMatch(/^file:.*plan_thumb\.jpg$/);
  expect(await getPdfThumbnail(pdf)).toBe(picture);
  // The missing PDF never reached the drawing; the two are the failed one and the one that
  // followed.
  expect(drawPdfPage).toHaveBeenCalledTimes(2);
  await fileSystem.remove(`${picture}`.slice('file://'.length));
  expect(await getPdfThumbnail(pdf)).toBe(picture);
  expect(drawPdfPage).toHaveBeenCalledTimes(3);
});
