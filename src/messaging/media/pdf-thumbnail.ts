import { useEffect, useState } from 'react';
import { log } from '@/platform/basics/log';
import { addressOfFile, isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { drawPdfPage } from '@/platform/media/pdf-page';

/** Those that are being drawn: several views may ask at once. */
const drawing = new Map<string, Promise<string | undefined>>();

/** Stored files have names of their own, so a page that was drawn in an earlier run is this one's. */
const thumbnailPath = (address: string) => {
  const name = address.slice(address.lastIndexOf('/') + 1).replace(/\.[^./]+$/, '');
  return `${fileSystem.folders.library}/media/thumbnails/${name}_thumb.jpg`;
};

export const hasThumbnail = async (address: string) => (await fileSystem.sizeOf(thumbnailPath(address))) !== undefined;

/** For documents that are gone. */
export const removeThumbnail = (address: string) =>
  fileSystem.remove(thumbnailPath(address)).catch((failure) => log.warn('PdfThumbnailUtil: Failed to delete thumbnail:', failure));

async function draw(pdf: string, size: number): Promise<string | undefined> {
  if (await hasThumbnail(pdf)) return addressOfFile(thumbnailPath(pdf));
  if ((await fileSystem.sizeOf(pdf)) === undefined) return void log.warn(`PdfThumbnailUtil: PDF file not found: ${pdf}`);
  const path = await drawPdfPage(pdf, thumbnailPath(pdf), size);
  return path && addressOfFile(path);
}

/** A picture of a PDF's first page; nothing while there is none. Never fails. */
export function getPdfThumbnail(address: string, size = 1200): Promise<string | undefined> {
  const pdf = pathOfFile(address);
  const known = drawing.get(pdf);
  if (known) return known;
  const page = draw(pdf, size)
    .catch((failure) => {
      log.warn('PdfThumbnailUtil: Failed to generate thumbnail:', failure);
      return undefined;
    })
    .finally(() => drawing.delete(pdf));
  drawing.set(pdf, page);
  return page;
}

export function usePdfThumbnail(address: string | undefined): string | undefined {
  const [page, setPage] = useState<string>();
  useEffect(() => {
    setPage(undefined);
    if (!isLocalAddress(address)) return;
    let isWanted = true;
    void getPdfThumbnail(address).then((found) => isWanted && setPage(found));
    return () => {
      isWanted = false;
    };
  }, [address]);
  return page;
}
