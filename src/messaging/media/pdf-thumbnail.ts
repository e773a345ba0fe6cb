import { useEffect, useState } from 'react';
import { log } from '@/platform/basics/log';
import { addressOfFile, isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { drawPdfPage } from '@/platform/media/pdf-page';

const SIZE = 1200;
/** Those that are being drawn: several views may ask at once. */
const drawing = new Map<string, Promise<string | undefined>>();

async function draw(pdf: string): Promise<string | undefined> {
  const name = pdf.slice(pdf.lastIndexOf('/') + 1).replace(/\.[^./]+$/, '');
  const target = `${fileSystem.folders.library}/media/thumbnails/${name}_thumb.jpg`;
  // Stored files have names of their own, so a page that was drawn in an earlier run is this one's.
  if ((await fileSystem.sizeOf(target)) !== undefined) return addressOfFile(target);
  if ((await fileSystem.sizeOf(pdf)) === undefined) return undefined;
  const path = await drawPdfPage(pdf, target, SIZE);
  return path && addressOfFile(path);
}

/** A picture of a PDF's first page; nothing while there is none. Never fails. */
export function getPdfThumbnail(address: string): Promise<string | undefined> {
  const pdf = pathOfFile(address);
  const known = drawing.get(pdf);
  if (known) return known;
  const page = draw(pdf)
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
