import { isId } from '@/platform/basics/ids';

/**
 * The conversation that a link leads to, whatever stands before it: notifications name it in several forms. Anybody can write a link, so
 * what is no id counts for nothing.
 */
export function conversationIn(url: string): string | undefined {
  const [, segment] = /conversations\/([^/?#]+)/i.exec(url) ?? [];
  try {
    const id = decodeURIComponent(segment ?? '');
    return isId(id) ? id : undefined;
  } catch {
    return undefined;
  }
}
