export type TextSegment = { type: 'text'; content: string };
export type MentionSegment = { type: 'mention'; name: string; id: string };

/**
 * Cuts a text at its mentions, written `@[name](id)` on one line. Each line is searched forwards only, so that no text, however it
 * is made, takes longer than its length.
 */
export function parseText(text: string): (TextSegment | MentionSegment)[] {
  const segments: (TextSegment | MentionSegment)[] = [];
  let written = 0;
  for (const { 0: line, index: start } of text.matchAll(/[^\n\r\u2028\u2029]+/g)) {
    let at = line.indexOf('@[');
    while (at >= 0) {
      const nameEnd = line.indexOf('](', at + 2);
      const idEnd = nameEnd < 0 ? -1 : line.indexOf(')', nameEnd + 2);
      // What this one lacks, every later one on the line lacks too.
      if (idEnd < 0) break;
      if (start + at > written) segments.push({ type: 'text', content: text.slice(written, start + at) });
      segments.push({ type: 'mention', name: line.slice(at + 2, nameEnd), id: line.slice(nameEnd + 2, idEnd) });
      written = start + idEnd + 1;
      at = line.indexOf('@[', idEnd + 1);
    }
  }
  if (written < text.length) segments.push({ type: 'text', content: text.slice(written) });
  return segments;
}
