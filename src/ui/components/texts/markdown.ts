import { ADDRESS, linkOf, withoutEnd } from '@/chat/addresses';
import { drawnMention, findMarkup, parseText } from '@/chat/mentions';
import { parseUrl } from '@/platform/basics/parse-url';
import { signStart } from '@/platform/basics/sign-start';

/** A run of text of one look. */
export type Run = {
  text: string;
  isStrong?: boolean;
  isEmphasized?: boolean;
  isStruck?: boolean;
  isCode?: boolean;
  isMention?: boolean;
  /** the address that a press opens */
  link?: string;
};

export type Markdown = { runs: Run[] /** A text that begins as an entry of a list is one. */; marker?: string; isCode?: boolean };

type Mark = 'isStrong' | 'isEmphasized' | 'isStruck';
const MARKS: Record<string, Mark> = { '**': 'isStrong', __: 'isStrong', '*': 'isEmphasized', _: 'isEmphasized', '~~': 'isStruck' };

// An escaped sign, a code's beginning, a mark, a tag, an address.
const SIGNS = new RegExp(`\\\\[!-/:-@[-\`{-~]|\`+|\\*\\*|__|~~|[*_]|</?[a-z][^<>]*>|${ADDRESS.source}`, 'gi');
const LIST = /^(?:([-*+])|(\d{1,9}[.)])) +(?=\S)/;
const isWordy = (sign: string | undefined) => sign !== undefined && /[\p{L}\p{N}]/u.test(sign);
const isSpace = (sign: string | undefined) => sign === undefined || /\s/.test(sign);

/** Each run is an element of its own. Beyond this many the rest is plain text, so that a hostile message can't block the page. */
const MOST_RUNS = 400;
const lookOf = ({ text: _, ...look }: Run) => Object.keys(look).join();

const TYPOGRAPHY: [RegExp, string][] = [
  [/\(c\)/gi, '©'],
  [/\(r\)/gi, '®'],
  [/\(tm\)/gi, '™'],
  [/\+-/g, '±'],
  [/\.{2,}/g, '…'],
  [/([?!])…/g, '$1..'],
  [/([?!]){4,}/g, '$1$1$1'],
  [/---/g, '—'],
  [/--/g, '–'],
  [/(^|[\s([{])"/g, '$1“'],
  [/"/g, '”'],
  [/(^|[\s([{“])'/g, '$1‘'],
  [/'/g, '’'],
];
const typeset = (text: string) =>
  /[("'.+?!-]/.test(text) ? TYPOGRAPHY.reduce((result, [written, shown]) => result.replace(written, shown), text) : text;

/** The start of the next run of exactly this many backticks. */
function endOfCode(text: string, from: number, ticks: number): number {
  const runs = /`+/g;
  runs.lastIndex = from;
  for (let run = runs.exec(text); run; run = runs.exec(text)) if (run[0].length === ticks) return run.index;
  return -1;
}

/** Parses the few forms that messages support. Linear in the length of the text, however it is made. */
export function parseMarkdown(text: string): Markdown {
  if (text.startsWith('    ')) return { runs: [{ text: text.slice(4), isCode: true }], isCode: true };
  const [beginning = '', bullet, number] = LIST.exec(text) ?? [];
  const runs: Run[] = [];
  const opened = new Map<Mark, number[]>();
  /** Where each style begins and ends, as indexes between the runs. */
  const steps: Record<Mark, Map<number, number>> = { isStrong: new Map(), isEmphasized: new Map(), isStruck: new Map() };
  const step = (mark: Mark, at: number, by: number) => steps[mark].set(at, (steps[mark].get(at) ?? 0) + by);

  for (const segment of parseText(text.slice(beginning.length))) {
    if (segment.type === 'mention') runs.push({ text: drawnMention(segment.name, text), isMention: true });
    else readRuns(segment.content);
  }

  function readRuns(part: string) {
    const add = (end: number) => {
      if (end > written) runs.push({ text: typeset(part.slice(written, end)) });
    };
    let written = 0;
    /** lengths of backtick runs for which there is no further end */
    const unclosed = new Set<number>();
    SIGNS.lastIndex = 0;
    for (let found = SIGNS.exec(part); found; found = SIGNS.exec(part)) {
      const [sign] = found;
      const start = found.index;
      let end = start + sign.length;
      let run: Run | undefined;
      if (sign.startsWith('`')) {
        const close = unclosed.has(sign.length) ? -1 : endOfCode(part, end, sign.length);
        if (close < 0) {
          unclosed.add(sign.length);
          continue;
        }
        const code = part.slice(end, close);
        // One blank on both sides is dropped: it only separates backticks inside the code from those around it.
        const isApart = code.startsWith(' ') && code.endsWith(' ') && code.trim() !== '';
        run = { text: isApart ? code.slice(1, -1) : code, isCode: true };
        end = close + sign.length;
      } else if (sign.startsWith('\\')) run = { text: sign.slice(1) };
      else if (sign.startsWith('<')) run = { text: /^<br\s*\/?>$/i.test(sign) ? '\n' : '' };
      else if (!(sign in MARKS)) {
        const address = withoutEnd(sign);
        end = start + address.length;
        run = { text: address, ...(parseUrl(linkOf(address)) && { link: linkOf(address) }) };
      } else {
        const mark = MARKS[sign] as Mark;
        const [before, after] = [part[start - 1], part[end]];
        const isInWord = sign.startsWith('_') && isWordy(before) && isWordy(after);
        const places = opened.get(mark) ?? [];
        if (isInWord) continue;
        const isFilled = start > written || runs.length > (places.at(-1) ?? 0);
        if (!isSpace(before) && places.length && isFilled) {
          add(start);
          step(mark, places.pop() as number, 1);
          step(mark, runs.length, -1);
        } else if (!isSpace(after)) {
          add(start);
          opened.set(mark, places);
          // A mark without an end stays plain text.
          runs.push({ text: sign });
          places.push(runs.length);
        } else continue;
        written = end;
        continue;
      }
      add(start);
      if (run.text) runs.push(run);
      written = end;
      SIGNS.lastIndex = end;
    }
    add(part.length);
  }

  const depth: Record<Mark, number> = { isStrong: 0, isEmphasized: 0, isStruck: 0 };
  const signs = new Set(Object.values(steps).flatMap((map) => [...map].flatMap(([at, by]) => (by > 0 ? [at - 1] : []))));
  const shown: Run[] = [];
  for (const [at, run] of runs.entries()) {
    for (const mark of Object.keys(depth) as Mark[]) {
      depth[mark] += steps[mark].get(at) ?? 0;
      if (depth[mark] > 0) run[mark] = true;
    }
    if (signs.has(at)) continue;
    const last = shown.at(-1);
    const isPlain = shown.length > MOST_RUNS || lookOf(run) === '';
    if (isPlain && last && lookOf(last) === '') last.text += run.text;
    else shown.push(isPlain ? { text: run.text } : run);
  }
  return { runs: shown, marker: bullet ? '•' : number };
}

/** A line break counts as this many characters. */
const BREAK = 4;

/** The length of the shown text: mentions count as "@name". */
export function shownLength(text: string): number {
  let length = text.length + (BREAK - 1) * (text.split('\n').length - 1);
  for (const { id } of findMarkup(text, '@#')) length -= id.length + BREAK;
  return length;
}

/** Cuts a text after this many shown characters. The hidden part of a mention's markup doesn't count, and no mention is cut in two. */
export function cutText(text: string, limit: number): string {
  const markup = findMarkup(text, '@#');
  let next = markup.next().value;
  let room = limit;
  let last = 0;
  let end = 0;
  for (let used = 0; end < text.length; end++) {
    if (used >= room) break;
    if (next && end === next.start) {
      room += next.id.length + 2;
      last = next.end;
      next = markup.next().value;
    }
    used += text[end] === '\n' ? BREAK : 1;
    if (used > room) break;
  }
  return text.slice(0, Math.max(signStart(text, end), last));
}
