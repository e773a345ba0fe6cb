import type { StoredMessages } from '@/data/messages/stored-messages';
import type { MessageLink } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { claim } from '@/platform/tabs/claim';
import { reverseGeocode } from '../places/reverse-geocode';
import { generateLinkId, pagesIn } from './find-links';
import { copyLinkPicture } from './link-picture';
import { isMapsUrl } from './maps-links';
import { fetchOpenGraphData } from './open-graph';

type Links = Pick<StoredMessages, 'createMessageLink' | 'updateMessageLink'>;
type LinkRow = Pick<MessageLink, 'id' | 'messageId' | 'conversationId' | 'url'>;
type Text = { id: string; conversationId: string; content?: string | null };

/** Nobody reads more of one message; somebody could send thousands. */
const MOST_LINKS = 10;
const LONGEST_MS = 60_000;

/** Keeps a row for each link of a message, and fills it with what the link leads to. None of it ever fails. */
export class LinkProcessingService {
  constructor(
    private readonly links: Links,
    /** told whenever the rows of a message have changed */
    private readonly onChange: (messageId: string, conversationId: string) => void = () => {},
    /** whose links they are: several tabs share them */
    private readonly owner = '',
  ) {}

  async processMessageLinks(messageId: string, conversationId: string, text: string) {
    for (const url of [...pagesIn(text)].slice(0, MOST_LINKS)) await this.processLink(messageId, conversationId, url);
  }

  async batchProcessMessageLinks(messages: Text[]) {
    for (const { id, conversationId, content } of messages) if (content) await this.processMessageLinks(id, conversationId, content);
  }

  /** @public What a page didn't tell once isn't asked for again: nothing happens. */
  async reprocessFailedLinks(_messages: Text[]) {}

  async processLink(messageId: string, conversationId: string, url: string) {
    try {
      const id = generateLinkId(messageId, url);
      const row = await this.links.createMessageLink({ id, messageId, conversationId, url, status: 'pending', createdAt: clock.iso() });
      // A race: the message was deleted meanwhile.
      if (!row) return;
      this.onChange(messageId, conversationId);
      await this.fill(row);
    } catch (failure) {
      log.error(`[LinkProcessor] Failed to process link ${url}:`, failure);
    }
  }

  /** The app has ended while it looked this one up. Should it end so once more, the page may be the cause, and isn't opened again. */
  async finish({ isLeft, ...link }: LinkRow & { isLeft: number | null }) {
    if (isLeft) await this.links.updateMessageLink(link.id, { title: link.url, status: 'failed' });
    else if (await this.links.updateMessageLink(link.id, { metadata: { isLeft: true } })) await this.fill(link);
  }

  /** Also for a row that was left when the app crashed or was closed. Another tab may be at it: who has the claim asks the site, once. */
  async fill({ id, messageId, conversationId, url }: LinkRow) {
    const release = await claim(`link ${this.owner} ${id}`, LONGEST_MS);
    if (!release) return;
    try {
      await this.links.updateMessageLink(id, { ...(await describe(url)), status: 'extracted', extractedAt: new Date(clock.now()) });
    } catch (failure) {
      log.warn(`[LinkProcessor] Failed to fetch Open Graph data for ${url}:`, failure);
      await this.links.updateMessageLink(id, { title: url, status: 'failed', metadata: { error: (failure as Error).message } });
    } finally {
      release();
    }
    this.onChange(messageId, conversationId);
  }
}

/** The fields of the row. What the page doesn't say is left out. */
async function describe(url: string): Promise<Partial<MessageLink>> {
  const preview = await fetchOpenGraphData(url);
  if (!preview) return {};
  const { title, description, image, siteName, favicon, type, locationData, url: originalUrl } = preview;
  const address =
    locationData && isMapsUrl(url) ? (await reverseGeocode(locationData.latitude, locationData.longitude)).address : undefined;
  const picture = image && (await copyLinkPicture(image).catch((failure) => void log.warn('[LinkProcessor] No picture:', failure)));
  return {
    ...(title && { title }),
    ...(description && { description }),
    ...(picture && { imageUrl: picture }),
    ...(siteName && { siteName }),
    ...(favicon && { faviconUrl: favicon }),
    metadata: { type, originalUrl, ...(locationData && { locationData: { ...locationData, ...(address && { address }) } }) },
  };
}
