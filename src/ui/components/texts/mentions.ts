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

/** Splits a text into plain parts and mentions. */
export function parseText(text: string): (TextSegment | MentionSegment)[] {
  const segments: (TextSegment | MentionSegment)[] = [];
  let written = 0;
  for (const { name, id, start, end } of findMarkup(text)) {
    if (start > written) segments.push({ type: 'text', content: text.slice(written, start) });
    segments.push({ type: 'mention', name, id });
    written = end;
  }
  if (written < text.length) segments.push({ type: 'text', content: text.slice(written) });
  return segments;
}

/** The text as it is shown, with "@name" in place of the markup. */
export const withoutMarkup = (text: string) =>
  parseText(text)
    .map((segment) => (segment.type === 'mention' ? `@${segment.name}` : segment.content))
    .join('');
