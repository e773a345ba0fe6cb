export type TextSegment = { type: 'text'; content: string };
export type MentionSegment = { type: 'mention'; name: string; id: string };
export type Markup = { sign: string; name: string; id: string; start: number; end: number };

/**
 * Finds the markup `@[name](id)`, which must stand on one line. Each line is searched forwards only: a hostile text takes linear time, where
 * a regular expression would backtrack.
 */
export function* findMarkup(text: string, signs = '@'): Generator<Markup> {
  for (const { 0: line, index: lineStart } of text.matchAll(/[^\n\r\u2028\u2029]+/g)) {
    let at = line.indexOf('[', 1);
    while (at > 0) {
      const sign = line[at - 1] as string;
      if (!signs.includes(sign)) {
        at = line.indexOf('[', at + 1);
        continue;
      }
      const nameEnd = line.indexOf('](', at + 1);
      const idEnd = nameEnd < 0 ? -1 : line.indexOf(')', nameEnd + 2);
      // Without an end here, no later markup on this line can have one.
      if (idEnd < 0) break;
      const [name, id] = [line.slice(at + 1, nameEnd), line.slice(nameEnd + 2, idEnd)];
      yield { sign, name, id, start: lineStart + at - 1, end: lineStart + idEnd + 1 };
      at = line.indexOf('[', idEnd + 2);
    }
  }
}

type Mention = { type: 'mention'; userName: string; userId: string; fullMatch: string; index: number };

/** Splits a text into plain parts and mentions, and says where these stand. */
export function parseMentionsFromText(text: string) {
  const mentions: Mention[] = [];
  const parts: (TextSegment | Mention)[] = [];
  let written = 0;
  for (const { name: userName, id: userId, start: index, end } of findMarkup(text)) {
    const mention: Mention = { type: 'mention', userName, userId, fullMatch: text.slice(index, end), index };
    if (index > written) parts.push({ type: 'text', content: text.slice(written, index) });
    parts.push(mention);
    mentions.push(mention);
    written = end;
  }
  if (written < text.length) parts.push({ type: 'text', content: text.slice(written) });
  return { mentions, parts };
}

const RIGHT_TO_LEFT = /[\u0591-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** A name with a direction of its own, or it would turn round what stands beside it in a text that runs both ways. */
const isolated = (name: string) => `\u2068${name}\u2069`;

/** A mention as it is drawn. */
export const drawnMention = (name: string, text: string) => (RIGHT_TO_LEFT.test(text) ? isolated(`@${name}`) : `@${name}`);

/** A sentence of our own about people: it runs from left to right, whatever their names do. */
export const aboutPeople = (names: string[], tell: (...names: string[]) => string) =>
  names.some((name) => RIGHT_TO_LEFT.test(name)) ? `\u200e${tell(...names.map(isolated))}` : tell(...names);

/** The parts alone. */
export const parseText = (text: string): (TextSegment | MentionSegment)[] =>
  parseMentionsFromText(text).parts.map((part) =>
    part.type === 'text' ? part : { type: part.type, name: part.userName, id: part.userId },
  );

/** The text as it is shown, with "@name" in place of the markup. */
export const withoutMarkup = (text: string) =>
  parseText(text)
    .map((segment) => (segment.type === 'mention' ? `@${segment.name}` : segment.content))
    .join('');
