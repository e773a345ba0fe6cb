/**
 * Sums up a message's attachments in a word or two, such as "3 Photos". Each one is sorted into a
 * class by its MIME type, the classes are counted, and the counts choose the label.
 */
export type SummedUp = { type?: string | null; metadata?: unknown };

function classOf({ type, metadata }: SummedUp) {
  const mime = (type ?? '').toLowerCase();
  // Tested before video, so a GIF stored as video/mp4 counts as a photo.
  if (mime.startsWith('image/') || (metadata as { isGif?: unknown } | null | undefined)?.isGif === true) return 'photos';
  if (mime.startsWith('video/')) return 'videos';
  if (mime.startsWith('audio/')) return 'audio';
  if (mime.startsWith('application/') || mime.includes('document') || mime.includes('pdf')) return 'documents';
  return undefined;
}

function analyzeMediaTypes(media: SummedUp[]) {
  const counts = { photos: 0, videos: 0, audio: 0, documents: 0, total: media.length };
  for (const item of media) {
    const name = classOf(item);
    // A type such as text/plain has no class; alone it ends up as 'Attachment'.
    if (name) counts[name] += 1;
  }
  return counts;
}

const counted = (count: number, name: string) => (count === 1 ? name : `${count} ${name}s`);

/**
 * The order decides: photos with videos give 'Media', while two photos and a document give '2
 * Photos'. Audio next to documents falls through to 'Attachment'.
 */
function formatMediaPreview({ photos, videos, audio, documents }: ReturnType<typeof analyzeMediaTypes>) {
  if (photos > 0 && videos > 0) return 'Media';
  if (photos > 0) return counted(photos, 'Photo');
  if (videos > 0) return counted(videos, 'Video');
  if (audio > 0 && documents === 0) return 'Audio';
  if (documents > 0 && audio === 0) return counted(documents, 'Document');
  return 'Attachment';
}

/** What a message without words has in it; nothing without attachments. */
export const mediaSummary = (media: SummedUp[] | null | undefined) => (media?.length ? formatMediaPreview(analyzeMediaTypes(media)) : '');
