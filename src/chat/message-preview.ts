type PreviewMedia = { type?: string | null; metadata?: unknown };
type PreviewMessage = {
  type?: string | null;
  content?: string | null;
  deletedAt?: string | null;
  isDeletedForAll?: boolean | null;
  media?: PreviewMedia[] | null;
};

const isBlank = (text: string | null | undefined): text is '' | null | undefined => !text || !/\S/.test(text);

function classOf({ type, metadata }: PreviewMedia) {
  const mime = (type ?? '').toLowerCase();
  if (mime.startsWith('image/') || (metadata as { isGif?: unknown } | null | undefined)?.isGif === true) return 'photos';
  if (mime.startsWith('video/')) return 'videos';
  if (mime.startsWith('audio/')) return 'audio';
  if (mime.startsWith('application/') || mime.includes('document') || mime.includes('pdf')) return 'documents';
  return undefined;
}

function analyzeMediaTypes(media: PreviewMedia[]) {
  const counts = { photos: 0, videos: 0, audio: 0, documents: 0, total: media.length };
  for (const item of media) {
    const name = classOf(item);
    if (name) counts[name] += 1;
  }
  return counts;
}

const counted = (count: number, name: string) => (count === 1 ? name : `${count} ${name}s`);

function formatMediaPreview({ photos, videos, audio, documents }: ReturnType<typeof analyzeMediaTypes>) {
  if (photos > 0 && videos > 0) return 'Media';
  if (photos > 0) return counted(photos, 'Photo');
  if (videos > 0) return counted(videos, 'Video');
  if (audio > 0 && documents === 0) return 'Audio';
  if (documents > 0 && audio === 0) return counted(documents, 'Document');
  return 'Attachment';
}

const mediaPreview = (media: PreviewMedia[] | null | undefined) => (media?.length ? formatMediaPreview(analyzeMediaTypes(media)) : '');

/** A conversation's last message in one line; mentions keep their markup. */
export function getMessagePreviewText(message: PreviewMessage | null | undefined): string {
  if (!message) return '';
  if (message.deletedAt || message.isDeletedForAll) return 'Message deleted';
  if (!isBlank(message.content)) return message.content as string;
  if (message.type === 'location') return 'Location';
  if (message.type === 'system') return message.content || 'System message';
  return mediaPreview(message.media);
}

/** What a reply quotes of a message that may have no text. */
export const getReplyPreviewText = (text?: string | null, media?: PreviewMedia[] | null): string =>
  isBlank(text) ? mediaPreview(media) : (text as string);
