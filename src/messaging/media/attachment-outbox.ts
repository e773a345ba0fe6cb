import { type Addressees, findUploading } from '@/data/messages/unsent-messages';
import type { Message, MessageMedia } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { clock, growingPause, wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { exclusively } from '@/platform/tabs/exclusively';
import { SendFailure } from '../outgoing/send-failure';
import { handleUpload } from './attachment-upload';
import { removeForgottenFiles, removeOldWorkingFiles } from './working-files';

/** So long do later messages wait for an upload: words about a photo arrive after it also on a slow line, and a large video holds up nobody. */
const PATIENCE_MS = { small: 30_000, large: 5000 };
const SMALL = 2_000_000;
/** A photo is made smaller before it leaves. */
const isSmall = ({ type, size }: MessageMedia) => type.startsWith('image/') || size <= SMALL;

const isWaiting = ({ status, metadata }: MessageMedia) => status !== 'uploaded' && !metadata?.isGif;

/** An upload that later messages wait for. */
type Awaited = Pick<Message, 'id' | 'conversationId'> & { ended: Promise<void> };

type Owner = {
  /** Whether what is written to them is encrypted. */
  encrypts(conversation: Addressees): Promise<boolean>;
  /** All attachments of a message are on the server. */
  onReady(message: Message): void;
  onFailure(message: Message, failure: SendFailure): Promise<unknown>;
};

/** Brings the attachments of messages to the server, those of several messages at once, and tries again until it has all of them. */
export class AttachmentOutbox {
  private readonly running = new Map<string, Promise<boolean>>();
  private readonly callOffs = new Map<string, AbortController>();
  private readonly awaited = new Set<Awaited>();
  private readonly tried = new Set<string>();
  /** how long others have waited for a message, in milliseconds */
  private readonly heldUp = new Map<string, number>();
  private readonly pauses = new Map<string, { timer: ReturnType<typeof setTimeout>; tries: number }>();

  constructor(
    private readonly device: OwnDevice,
    private readonly owner: Owner,
  ) {
    Promise.all([removeOldWorkingFiles(), removeForgottenFiles(device)]).catch((failure) =>
      log.warn('Files that nobody needs stay until the next start:', failure),
    );
    device.whenConnected(() => this.tried.clear());
    events.on('messagesChanged', (ids) => void this.callOffDeleted(ids));
  }

  /** What is taken back needn't go up any more, and nobody waits for it. */
  async callOffDeleted(ids: string[]) {
    const running = ids.filter((id) => this.running.has(id));
    if (!running.length) return;
    const left = await this.stillThere(running);
    for (const id of running) if (!left.includes(id)) this.callOffs.get(id)?.abort();
  }

  private stillThere = async (ids: string[]) =>
    (await this.device.messages.getMessagesByIds(ids)).filter(({ deletedAt }) => !deletedAt).map(({ id }) => id);

  /** Gives whether the message can leave; it may also have to wait. Fails with a `SendFailure` when its writer has to decide. */
  bring(message: Message): Promise<boolean> {
    const run = this.running.get(message.id) ?? this.begin(message);
    this.holdUpLaterOnes(message, run);
    return run;
  }

  private begin(message: Message): Promise<boolean> {
    const callOff = new AbortController();
    this.callOffs.set(message.id, callOff);
    const run = this.attempt(message, callOff.signal).finally(() => {
      this.running.delete(message.id);
      this.callOffs.delete(message.id);
    });
    this.running.set(message.id, run);
    return run;
  }

  /** Once with each connection: what was written in a tunnel leaves in order, and a server that takes no files holds up nobody for long. */
  private holdUpLaterOnes({ id, conversationId }: Message, run: Promise<unknown>) {
    if (this.tried.has(id) || !this.device.socket()) return;
    this.tried.add(id);
    const begun = clock.now();
    const calledOff = new Promise((done) => this.callOffs.get(id)?.signal.addEventListener('abort', done));
    const ended = Promise.race([run.catch(() => {}), this.endOfPatience(id), calledOff]).then(() => {
      this.heldUp.set(id, (this.heldUp.get(id) ?? 0) + clock.now() - begun);
      this.awaited.delete(upload);
    });
    const upload = { id, conversationId, ended };
    this.awaited.add(upload);
  }

  /** Another tab is at an upload that later messages wait for here, too. */
  isNews = (id: string) => !this.tried.has(id) && this.device.socket() !== null;

  private async endOfPatience(id: string) {
    const isQuick = (await this.device.messages.getMediaByMessage(id)).every(isSmall);
    await wait((isQuick ? PATIENCE_MS.small : PATIENCE_MS.large) - (this.heldUp.get(id) ?? 0));
  }

  /** The oldest upload of the conversation that later messages wait for. */
  firstAwaited(conversationId: string): Awaited | undefined {
    const ofConversation = [...this.awaited].filter((upload) => upload.conversationId === conversationId);
    return ofConversation.reduce<Awaited | undefined>((first, upload) => (first && first.id < upload.id ? first : upload), undefined);
  }

  /** To be called with each new connection. */
  async bringRest(conversationId?: string) {
    // Somebody else may have signed in by now.
    if (this.device.store.getState().user?.id !== this.device.userId) return;
    for (const message of await findUploading(this.device.instance.powerSync, this.device, conversationId)) {
      this.bring(message).then(
        (isReady) => isReady && this.owner.onReady(message),
        () => {},
      );
    }
  }

  private async attempt(message: Message, signal: AbortSignal): Promise<boolean> {
    this.endPause(message.id);
    try {
      // Another tab may be at it.
      await exclusively(`upload ${message.id}`, () => this.uploadAll(message, signal));
      this.pauses.delete(message.id);
      return true;
    } catch (failure) {
      // Whoever has deleted the message, and its files with it, needn't hear of any failure.
      if (failure instanceof SendFailure && (await this.stillThere([message.id])).length) {
        this.pauses.delete(message.id);
        await this.owner.onFailure(message, failure);
        throw failure;
      }
      log.warn('Attachments have to wait:', failure);
      this.pause(message);
      return false;
    }
  }

  private async uploadAll({ id, conversationId }: Message, signal: AbortSignal) {
    const { messages, conversations } = this.device;
    const waiting = (await messages.getMediaByMessage(id)).filter(isWaiting);
    if (!waiting.length) return;
    const conversation = await conversations.getConversation(conversationId);
    if (!conversation) throw new Error(`Nobody knows who is in ${conversationId}`);
    const isEncrypted = await this.owner.encrypts(conversation);
    const ends = await Promise.allSettled(waiting.map((item) => this.upload(item, isEncrypted, signal)));
    const failures = ends.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []));
    const refused = failures.filter((failure) => failure instanceof SendFailure);
    if (refused.length) throw new SendFailure(`Failed to upload ${refused.length} media file(s).`);
    if (failures.length) throw failures[0];
  }

  private async upload(item: MessageMedia, isEncrypted: boolean, signal: AbortSignal) {
    const { messages, store } = this.device;
    const tell = (percent: number | undefined) => {
      const { [item.id]: before, ...others } = store.getState().mediaUploadProgress;
      const rounded = percent === undefined ? undefined : Math.round(percent);
      if (rounded !== before) store.getState().setMediaUploadProgress(rounded === undefined ? others : { ...others, [item.id]: rounded });
    };
    const keep = async (changes: Partial<MessageMedia>) => {
      await messages.updateMediaItem(item.id, changes);
      const shown = store.getState().messages[item.conversationId]?.find(({ id }) => id === item.messageId);
      const media = shown?.media?.map((other) => (other.id === item.id ? { ...other, ...changes } : other));
      if (media) showChange(this.device, { id: item.messageId, conversationId: item.conversationId }, { media });
    };
    try {
      await handleUpload(item, isEncrypted, { keep, onProgress: tell, signal });
    } finally {
      tell(undefined);
    }
  }

  /** Looks again in a while. Whoever knows of a new connection needn't wait for that. */
  private pause(message: Message) {
    const tries = this.pauses.get(message.id)?.tries ?? 0;
    const ms = growingPause(tries, 1000, 10_000);
    this.pauses.set(message.id, { tries: tries + 1, timer: setTimeout(() => this.bringRest(message.conversationId), ms) });
  }

  private endPause(messageId: string) {
    clearTimeout(this.pauses.get(messageId)?.timer);
  }
}
