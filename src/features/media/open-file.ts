/*
 * Opens a message's file in another app, or saves it to the device. Both ways first get a local
 * address from the attachments, then turn it into the path, name and type that documents takes.
 * Failures end in an alert, and the more technical cause goes to the log. When an opening fails
 * where files may have moved, the person is offered a fresh download instead of a plain refusal.
 */
import type { ChatMessage } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import type { MessageMedia } from '@/data/schema/messages';
import type { Attachments } from '@/messaging/media/attachments';
import { log } from '@/platform/basics/log';
import { pathOfFile } from '@/platform/disk/file-address';
import { documents } from '@/platform/outside/documents';
import { cameUp } from '@/platform/screen/early-press';
import { alerts } from '@/platform/system/alerts';

const isMarkdown = ({ name, type }: MessageMedia) => /\.(md|markdown)$/i.test(name) || type.includes('markdown');
/**
 * Office files have types with "openxml" in them, which would otherwise match "xml" and be taken
 * for text.
 */
const isText = ({ type }: MessageMedia) => /text\/|json|xml/.test(type) && !type.includes('openxml');

const complaintOf = (item: MessageMedia) =>
  attachmentKeys(item)
    ? 'Unable to download and decrypt document. Please try again.'
    : 'Unable to download document. Please check your connection.';

/** A file of this device as other apps take it. Tells the person when it couldn't be had. */
function received(address: string | undefined, item: MessageMedia, complaint = complaintOf(item)) {
  const { name, type } = item;
  if (!address) alerts.show('Download Failed', complaint);
  // Without an address the result is empty and the person has already been told, so callers just
  // stop.
  return address && { path: pathOfFile(address), name, mimeType: type || 'application/octet-stream' };
}

export async function openFile(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  // The window is asked for before the first await, while the press is still being handled,
  // because browsers tend to block one that is opened later. There may be none, and from here each
  // way out that opens nothing has to close it.
  const tab = documents.windowFor({ name: item.name, mimeType: item.type });
  // It lies before this window: a second press was for the first one.
  cameUp();
  const file = received(await attachments.downloadMedia(message, item), item);
  if (!file) return tab?.close();
  try {
    await documents.open(file, tab);
  } catch (failure) {
    tab?.close();
    log.error('viewDocument failed:', failure);
    // The order matters: a possible move comes before any advice about apps, and Markdown before
    // the general case, since text/markdown would count as text there too.
    if (documents.mayHaveMoved) offerAnother(attachments, message, item);
    else if (isMarkdown(item))
      alerts.show('No Markdown App Found', 'Please install a text editor or markdown viewer from the Play Store to open .md files.');
    else alerts.show('Unable to Open', `No app found to open this file type${isText(item) ? '. Try installing a text editor.' : ''}`);
  }
}

/**
 * The second try opens without a prepared window, as the first one is closed by now. If it fails
 * as well, a plain alert ends the matter and no further download is offered.
 */
function offerAnother(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  const download = async () => {
    const anew = await attachments.downloadAgain(message, item);
    const file = received(anew, item, 'Unable to download the document. Please check your connection.');
    if (!file) return;
    await documents.open(file).catch((failure) => {
      log.error('Re-download failed:', failure);
      alerts.show('Unable to Open', 'No app found to open this file type');
    });
  };
  alerts.show('Unable to Open Document', 'The file may have been moved or is no longer accessible. Would you like to download it again?', [
    { text: 'Cancel', style: 'cancel' },
    { text: 'Download', onPress: () => void download() },
  ]);
}

export async function saveFile(attachments: Attachments, message: ChatMessage, item: MessageMedia) {
  const file = received(await attachments.downloadMedia(message, item), item);
  if (!file) return;
  try {
    // Saving may yield no place, and then nothing is said, neither success nor failure.
    const place = await documents.save(file);
    if (place) alerts.show('Success', `Document saved to ${place}`);
  } catch (failure) {
    log.error('Error saving document:', failure);
    alerts.show('Error', 'Failed to save document');
  }
}
