import { joinTabs } from '@/platform/tabs/tab-channel';
import type { TabChannel } from '@/platform/tabs/tab-channel.types';

/** Messages of one conversation that a tab has stored: new ones, those that it has changed, and old ones from another device. */
export type StoredNews = { conversationId: string; arrived?: string[]; changed?: string[]; moved?: string[] };

/**
 * The browser's tabs share what is stored, but each has a screen of its own. What one of them stores it tells the others, which show it
 * too: an arriving message is opened by one tab alone, and nobody else is told of what a person writes or changes in one of them.
 */
export class OtherTabs {
  private channel: TabChannel<StoredNews> | undefined;
  /** told when one of them has been closed: what it had begun is left to the others */
  onLeave: () => void = () => {};

  constructor(private readonly name: string) {}

  /** Joins the other tabs. Gives back the function that leaves them. */
  follow(hear: (news: StoredNews) => void): () => void {
    const channel = joinTabs(this.name, hear, () => this.onLeave());
    this.channel = channel;
    return () => {
      channel.close();
      if (this.channel === channel) this.channel = undefined;
    };
  }

  tell(news: StoredNews) {
    this.channel?.tell(news);
  }
}
