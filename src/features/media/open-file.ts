import type { ChatMessage } from '@/chat/chat-message';
import type { MessageMedia } from '@/data/schema/messages';
import type { Attachments } from '@/messaging/media/attachments';
import { log } from '@/platform/basics/log';
import { documents } from '@/platform/files/documents';
import { pathOfFile } from '@/platform/files/file-address';
import { alerts } from '@/platform/system/alerts';

const isMarkdown = ({ name, type }: MessageMedia) => /\.(md|markdown)$/i.test(name) || type.includes('markdown');
const isText = ({ type }: MessageMedia) => /text\/|json|xml/.test(type) && !type.includes('openxml');

/** The file on this device, decrypted. Tells the person when it can't be had. */
async function fetched(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  const address = await attachments.download(message, item);
  if (!address) alerts.show('Download Failed', 'Unable to download the document. Please check your connection.');
  return address && { path: pathOfFile(address), name: item.name, mimeType: item.type || 'application/octet-stream' };
}

export async function openFile(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  const file = await fetched(attachments, message, item);
  if (!file) return;
  try {
    await documents.open(file);
  } catch (failure) {
    log.error('viewDocument failed:', failure);
    if (isMarkdown(item))
      alerts.show('No Markdown App Found', 'Please install a text editor or markdown viewer from the Play Store to open .md files.');
    else alerts.show('Unable to Open', `No app found to open this file type${isText(item) ? '. Try installing a text editor.' : ''}`);
  }
}

export async function saveFile(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  const file = await fetched(attachments, message, item);
  if (!file) return;
  try {
    const place = await documents.save(file);
    if (place) alerts.show('Success', `Document saved to ${place}`);
  } catch (failure) {
    log.error('Error saving document:', failure);
    alerts.show('Error', 'Failed to save document');
  }
}
