import { bringLate } from '@/api/queries/late-conversation';
import type { OwnDevice } from '@/device/own-device';
import type { PushChannel, Reply } from '@/line/ask';
import { conversationTopic, refusalText, topicsOf } from '@/line/topic-registry';
import { log } from '@/platform/basics/log';

/** The way to the server over a conversation's topic. */
export class Post {
  private readonly missing = new Set<string>();

  constructor(private readonly device: OwnDevice) {}

  /**
   * All that belongs together leaves at once, and gets an answer each; none while there is no way to the server. On one connection the
   * server takes it in the order in which it left: what gets lost are the last ones, never one in between.
   */
  async exchange(
    conversationId: string,
    event: string,
    payloads: (channel: PushChannel) => Promise<object[]>,
    complaint = 'Failed to join temp channel:',
  ): Promise<Reply[] | undefined> {
    const socket = this.device.socket();
    if (!socket) return undefined;
    const topic = topicsOf(socket).lend(conversationTopic(conversationId));
    try {
      const join = await topic.joined();
      if (join.status !== 'ok') {
        const isRefused = join.status === 'error';
        log.warn(complaint, isRefused ? refusalText(join.response) : 'Channel join timeout');
        return isRefused ? [join] : undefined;
      }
      return await Promise.all((await payloads(topic.channel)).map((payload) => topic.push(event, payload)));
    } finally {
      topic.giveBack();
    }
  }

  /** The first message in a new conversation often wins the race against the conversation's row, which comes over the sync stream. */
  awaitRow(conversationId: string, onArrival: () => void) {
    void bringLate(this.device.instance.powerSync, conversationId);
    const isThere = async () => (await this.device.conversations.getConversation(conversationId)) !== undefined;
    this.await(conversationId, 'conversations', isThere, onArrival);
  }

  /** On a new device the keys may come back from the cloud long after the first text, and in another tab. */
  awaitKeys(onArrival: () => void) {
    const hasKeys = () =>
      this.device.encryption.requireOwnKeys().then(
        () => true,
        () => false,
      );
    this.await('keys', 'signal_identity', hasKeys, onArrival);
  }

  private await(name: string, table: string, isThere: () => Promise<boolean>, onArrival: () => void) {
    if (this.missing.has(name)) return;
    this.missing.add(name);
    const subscription = new AbortController();
    const onChange = async () => {
      if (subscription.signal.aborted || !(await isThere()) || subscription.signal.aborted) return;
      subscription.abort();
      this.missing.delete(name);
      onArrival();
    };
    this.device.instance.powerSync.onChange({ onChange }, { tables: [table], signal: subscription.signal, triggerImmediate: true });
  }
}
