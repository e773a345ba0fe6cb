import { parseUrl } from '@/platform/basics/parse-url';
import { plainText } from '@/platform/basics/plain-text';

export type PageHead = { title: string; description?: string; image?: string; siteName?: string; favicon?: string; type?: string };

const decode = (text?: string) => text && plainText(text);

/** What a page says about itself, read off its meta, title and link elements. */
export function readPageHead(html: string, address: string): PageHead {
  // One pass cuts the elements out; each is then short, so that no page can make the patterns slow.
  const elements = html.match(/<(?:meta|link)\s[^<>]{0,4000}>/gi) ?? [];
  const attribute = (first: string, values: string, wanted: string) => {
    const pattern = new RegExp(`\\s${first}\\s*=\\s*["'](?:${values})["'][^>]*?\\s${wanted}\\s*=\\s*["']([^"']*)`, 'i');
    for (const element of elements) {
      const found = element.match(pattern)?.[1];
      if (found !== undefined) return found;
    }
  };
  const absolute = (link?: string) => (link && parseUrl(link, address)?.href) || link;
  const title = attribute('property', 'og:title', 'content') ?? html.match(/<title[^<>]{0,400}>([^<]*)/i)?.[1];
  return {
    title: decode(title)?.trim() || parseUrl(address)?.host || address,
    description: decode(attribute('property', 'og:description', 'content') ?? attribute('name', 'description', 'content')),
    image: absolute(attribute('property', 'og:image', 'content')),
    siteName: decode(attribute('property', 'og:site_name', 'content')),
    favicon: absolute(attribute('rel', '(?:shortcut )?icon', 'href')),
    type: attribute('property', 'og:type', 'content'),
  };
}
