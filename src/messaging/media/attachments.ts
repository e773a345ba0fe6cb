import { createStore } from 'zustand';
import type { ChatMessage } from '@/chat/chat-message';
import { fileTypeOf } from '@/chat/file-types';
import { AttachmentEncryptionService } from '@/crypto/attachment-encryption';
import { FILE_PATHS, localPathsOf } from '@/data/schema/attachment-metadata';
import type { MessageMedia } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { growingPause } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { workQueue } from '@/platform/basics/work-queue';
import { addressOfFile, isLocalAddress } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { tellNoRoom } from '@/platform/disk/no-room';
import { checkLocalFileExists } from '@/platform/media/local-file';
import { network } from '@/platform/network/network';
import { openFastStore } from '@/platform/storage/fast-store';
import { exclusively } from '@/platform/tabs/exclusively';
import { checkServerMediaExists, isGif, isUploaded, previewOf, serverAddress } from './attachment-address';
import { fetchPreview, previewPath } from './attachment-previews';
import { FileDamaged, FileRefused, fetchAttachment } from './fetch-attachment';
import { FilenameGenerationService } from './filename-generation';
import { isReceived, saveDecryptedFileForReceiver } from './received-files';

/** "server": only there. "missing": nowhere. */
export type MediaAvailability = 'available' | 'server' | 'missing';
/** What this device knows of an attachment's file. */
export type AttachmentState = {
  availability?: MediaAvailability;
  address?: string;
  /** the address of a small picture; empty when it can't be had */
  preview?: string;
  /** It came, but not as it was sent. */
  isDamaged?: boolean;
};

export type KnownAttachments = {
  files: Record<string, AttachmentState>;
  /** percent of what is being fetched, by attachment; those that were asked for together have the same */
  downloads: Record<string, number>;
};

onClearPersonalData('media files', async () => {
  const { documents, library, caches, temporary } = fileSystem.folders;
  const cached = ['previews', 'audio', 'shares'].map((name) => `${caches}/${name}`);
  for (const folder of [`${documents}/media`, `${library}/media`, ...cached, temporary]) await fileSystem.remove(folder);
  wanted().clear();
});

/** What somebody has asked for and doesn't have yet: the app may be closed before it is here. */
const wanted = () => openFastStore('wanted-files');
function want(mediaId: string) {
  try {
    wanted().write(mediaId, '');
  } catch (failure) {
    log.warn('A download ends with the app:', failure);
  }
}

const nameOf = ({ id, url }: MessageMedia) => `${id} ${url}`;

/** In WebKit a video's own first picture is gone once its chat was out of sight. */
const keepsPreview = (item: MessageMedia) => fileTypeOf(item) === 'video';

const PREVIEWS_AT_ONCE = 4;
/**
 * The files of attachments on this device, whoever sent them. What is found out stays known while the app runs: a message that leaves
 * the screen and comes back asks nobody again.
 */
export class Attachments {
  readonly known = createStore<KnownAttachments>(() => ({ files: {}, downloads: {} }));
  private readonly looking = new Map<string, Promise<void>>();
  private readonly downloading = new Map<string, Promise<string>>();
  private readonly inTurn = workQueue();
  private readonly tried = new Set<string>();
  private previews = 0;
  /** what the server couldn't say yet, by attachment */
  private readonly unanswered = new Map<string, () => void>();
  private nextTry: ReturnType<typeof setTimeout> | undefined;
  private failedTries = 0;

  constructor(private readonly device: OwnDevice) {
    network.onChange((isReachable) => isReachable && this.askAgain());
    device.whenConnected(() => this.askAgain());
  }

  private askLater({ id }: MessageMedia, ask: () => void) {
    this.unanswered.set(id, ask);
    // Whoever is offline hears when that ends.
    if (network.isReachable()) this.nextTry ??= setTimeout(() => this.askAgain(), growingPause(this.failedTries++, 5000, 300_000));
  }

  private askAgain() {
    clearTimeout(this.nextTry);
    this.nextTry = undefined;
    const waiting = [...this.unanswered.values()];
    this.unanswered.clear();
    if (this.device.store.getState().user?.id === this.device.userId) for (const ask of waiting) ask();
  }

  private learn(id: string, state: AttachmentState) {
    this.known.setState(({ files }) => ({ files: { ...files, [id]: { ...files[id], ...state } } }));
  }

  private learnOfFile = (item: MessageMedia, address: string | undefined) =>
    this.learn(item.id, { availability: 'available', address, isDamaged: undefined, ...(!keepsPreview(item) && { preview: undefined }) });

  private isHere = ({ id }: MessageMedia) => this.known.getState().files[id]?.availability === 'available';

  isOwn = ({ senderId, senderDeviceId }: Pick<ChatMessage, 'senderId' | 'senderDeviceId'>) =>
    this.device.isItself(senderId, senderDeviceId);

  /** Finds out where the attachment is, once for each address: it lies elsewhere once it was made smaller, or another tab has downloaded it. */
  locate(message: ChatMessage, item: MessageMedia): Promise<void> {
    const name = nameOf(item);
    const known = this.looking.get(name);
    if (known) {
      const ask = network.isReachable() && this.unanswered.get(item.id);
      if (ask) {
        this.unanswered.delete(item.id);
        ask();
      }
      return known;
    }
    const look = this.find(message, item).catch((failure) => log.warn('An attachment could not be looked for:', failure));
    this.looking.set(name, look);
    return look;
  }

  /** Finds out where all of these are, at once. */
  checkAllMediaAvailability = (message: ChatMessage, media: MessageMedia[]) => Promise.all(media.map((item) => this.locate(message, item)));

  private async find(message: ChatMessage, item: MessageMedia) {
    if (isGif(item)) return this.learn(item.id, { availability: 'available' });
    const isOwn = this.isOwn(message);
    const address = await this.localCopy(item, isOwn);
    if (address) {
      if (keepsPreview(item)) await this.findPreview(item);
      return this.learnOfFile(item, address);
    }
    // A forwarded attachment that was never opened here is downloaded when it is sent, and looked for again then.
    if (isOwn && item.metadata?.isForwarded) return void this.looking.delete(nameOf(item));
    if (isOwn && !isUploaded(item)) return this.learn(item.id, { availability: 'missing' });
    await this.findPreview(item);
    await this.ask(item);
    const isWanted = ({ id }: MessageMedia) => wanted().read(id) !== undefined;
    if (isWanted(item)) void this.downloadOnce(message, (message.media ?? [item]).filter(isWanted));
  }

  private async findPreview({ id }: MessageMedia) {
    if ((await fileSystem.sizeOf(previewPath(id))) !== undefined) this.learn(id, { preview: addressOfFile(previewPath(id)) });
  }

  private async ask(item: MessageMedia): Promise<void> {
    const address = () => this.known.getState().files[item.id]?.address;
    const before = address();
    const exists = await checkServerMediaExists(serverAddress(item));
    // It was downloaded meanwhile.
    if (address() !== before) return;
    if (exists === undefined) {
      // Offline: counts as being on the server, and is asked for again later.
      this.learn(item.id, { availability: 'server' });
      this.askLater(item, () => this.isHere(item) || void this.ask(item));
      return;
    }
    this.failedTries = 0;
    this.learn(item.id, { availability: exists ? 'server' : 'missing' });
    if (exists) this.loadEncryptedPreview(item);
  }

  private async localCopy(item: MessageMedia, isOwn: boolean): Promise<string | undefined> {
    if (isOwn) {
      for (const path of localPathsOf(item, FILE_PATHS)) {
        const found = await checkLocalFileExists({ ...item, url: addressOfFile(path) }, isOwn);
        if (found.exists) return found.path;
      }
      return undefined;
    }
    if (!isLocalAddress(item.url)) return undefined;
    const { path: address } = await checkLocalFileExists(item);
    // The row is this device's own, but what it names must be what was downloaded for it.
    return address && (await isReceived(address)) ? address : undefined;
  }

  /** A few at a time, in the order in which they came into sight. */
  private loadEncryptedPreview(item: MessageMedia) {
    const preview = previewOf(item);
    if (!preview || this.known.getState().files[item.id]?.preview) return;
    void this.inTurn(`preview ${this.previews++ % PREVIEWS_AT_ONCE}`, async () => {
      if (this.isHere(item)) return;
      await fetchPreview(item.id, preview).then(
        () => this.learn(item.id, { preview: addressOfFile(previewPath(item.id)) }),
        (failure) => {
          log.warn(`[MediaGrid] Failed to load encrypted media preview thumbnail: ${item.id}`, failure);
          this.learn(item.id, { preview: '' });
          if (failure instanceof NotNow) this.askLater(item, () => this.loadEncryptedPreview(item));
        },
      );
    });
  }

  /** Gives the attachment's file on this device, which is fetched and opened when it isn't here yet; nothing when that fails. */
  async downloadMedia(message: ChatMessage, item: MessageMedia, onProgress?: (share: number) => void): Promise<string | undefined> {
    try {
      return await this.attempt(message, item, onProgress);
    } catch (failure) {
      this.giveUp(item, failure);
      return undefined;
    }
  }

  /** Fetches it anew, whatever this device has of it. */
  async downloadAgain(message: ChatMessage, item: MessageMedia): Promise<string | undefined> {
    try {
      return await this.fetch(message, item);
    } catch (failure) {
      tellOfDownload(failure);
      return undefined;
    }
  }

  /** Like `downloadMedia`, but where the line breaks it goes on once there is one again. */
  async downloadInTheEnd(message: ChatMessage, item: MessageMedia, onProgress?: (share: number) => void): Promise<string | undefined> {
    for (let tries = 0; this.device.store.getState().user?.id === this.device.userId; tries++)
      try {
        return await this.attempt(message, item, onProgress);
      } catch (failure) {
        this.giveUp(item, failure);
        if (!(failure instanceof NotNow)) return undefined;
        await lineOrPause(growingPause(tries, 1000, 30_000));
      }
  }

  /** What the server refuses is missing. Whatever else went wrong, as a file that came damaged, another try may go well and stays offered. */
  private giveUp(item: MessageMedia, failure: unknown) {
    tellOfDownload(failure);
    if (failure instanceof FileRefused && !isGif(item)) this.learn(item.id, { availability: 'missing' });
    if (failure instanceof FileDamaged) this.learn(item.id, { isDamaged: true });
  }

  private attempt(message: ChatMessage, item: MessageMedia, onProgress?: (share: number) => void): Promise<string> {
    const known = this.downloading.get(item.id);
    if (known) return known;
    const run = this.localCopy(item, this.isOwn(message))
      .then((here) => {
        if (here && !isGif(item)) this.learnOfFile(item, here);
        return here ?? this.fetch(message, item, onProgress);
      })
      .finally(() => this.downloading.delete(item.id));
    this.downloading.set(item.id, run);
    return run;
  }

  private async fetch(message: ChatMessage, item: MessageMedia, onProgress?: (share: number) => void): Promise<string> {
    const plain = await fetchAttachment(item, onProgress);
    // Everybody gets a GIF from its own address. This copy, which somebody saves, goes with the other working files.
    if (isGif(item)) return addressOfFile(plain);
    try {
      return await exclusively(`received ${item.id}`, () => this.keep(message, item, plain));
    } finally {
      await AttachmentEncryptionService.cleanupFile(plain);
    }
  }

  private async keep(message: ChatMessage, item: MessageMedia, plain: string): Promise<string> {
    // A phone's gallery would keep what was taken back meanwhile.
    const stored = await this.device.messages.getMessage(message.id);
    if (!stored || stored.deletedAt) throw new Error('Its message is gone.');
    // Another tab was quicker, and may be playing its file.
    const present = stored.media.find(({ id, url }) => id === item.id && url !== item.url);
    const here = present && (await this.localCopy(present, this.isOwn(message)));
    if (here) {
      this.learnOfFile(item, here);
      return here;
    }
    const receiverFilename = FilenameGenerationService.generateReceiverFilename(item);
    const url = await saveDecryptedFileForReceiver(plain, receiverFilename, item);
    // The sender's local paths are gone: this file was downloaded anew.
    const { thumbnailPath: _, originalUri: __, ...metadata } = item.metadata ?? {};
    await this.updateMediaUrl(message, item, { url, metadata: { ...metadata, receiverFilename, isReceiverDownload: true } });
    return url;
  }

  private async updateMediaUrl({ id, conversationId }: ChatMessage, item: MessageMedia, changes: Pick<MessageMedia, 'url' | 'metadata'>) {
    // A failure is only logged: the file is here and can be shown until the app's end.
    await this.device.messages.updateMediaItem(item.id, changes).catch((failure) => {
      log.error('Error updating media URL:', failure);
      tellNoRoom(failure, 'nothing more can be downloaded.');
    });
    const shown = this.device.store.getState().messages[conversationId]?.find((message) => message.id === id);
    const media = shown?.media?.map((other) => (other.id === item.id ? { ...other, ...changes } : other));
    this.looking.set(nameOf({ ...item, ...changes }), Promise.resolve());
    if (media) showChange(this.device, { id, conversationId }, { media });
    this.learnOfFile(item, changes.url ?? undefined);
    if (!keepsPreview(item)) await AttachmentEncryptionService.cleanupFile(previewPath(item.id));
  }

  /** For downloads that nobody asked for: what failed waits for a person. */
  async downloadOnce(message: ChatMessage, media: MessageMedia[]) {
    const untried = media.filter(({ id }) => !this.tried.has(id));
    for (const { id } of untried) this.tried.add(id);
    await this.downloadAllMedia(message, untried);
  }

  /** Downloads what of these is only on the server, one after the other, after all that was asked for of the same message before. */
  async downloadAllMedia(message: ChatMessage, media: MessageMedia[]) {
    const { downloads } = this.known.getState();
    const asked = media.filter(({ id }) => downloads[id] === undefined);
    if (!asked.length) return;
    const tell = (percent: number) =>
      this.known.setState(({ downloads }) => ({
        downloads: { ...downloads, ...Object.fromEntries(asked.map(({ id }) => [id, percent])) },
      }));
    tell(0);
    try {
      await this.inTurn(`message ${message.id}`, () => this.downloadEach(message, asked, tell));
    } finally {
      const isDone = new Set(asked.map(({ id }) => id));
      this.known.setState(({ downloads }) => ({
        downloads: Object.fromEntries(Object.entries(downloads).filter(([id]) => !isDone.has(id))),
      }));
    }
  }

  private async downloadEach(message: ChatMessage, media: MessageMedia[], tell: (percent: number) => void) {
    // Some may never have been on the screen, and so not been looked for.
    await this.checkAllMediaAvailability(message, media);
    const waiting = media.filter(({ id }) => this.known.getState().files[id]?.availability === 'server');
    for (const { id } of waiting) want(id);
    for (const [done, item] of waiting.entries()) {
      const percent = (share: number) => Math.round(((done + share) / waiting.length) * 100);
      const address = await this.downloadInTheEnd(message, item, (share) => tell(percent(share)));
      if (!address) log.error(`Failed to download: ${item.id}`);
      wanted().remove(item.id);
      tell(percent(1));
    }
  }
}

function tellOfDownload(failure: unknown) {
  log.error('Error downloading media:', failure);
  tellNoRoom(failure, 'nothing more can be downloaded.');
}

/** Ends when the network is back, or when it is time to see for oneself. */
const lineOrPause = (ms: number) =>
  new Promise<void>((go) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      go();
    };
    const timer = setTimeout(end, ms);
    const stop = network.onChange((isReachable) => isReachable && end());
  });
