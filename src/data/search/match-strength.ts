import { foldText } from './folding';

export type MatchStrength = {
  /** 0 for no match, up to 4 for the whole query between word boundaries */
  tier: 0 | 1 | 2 | 3 | 4;
  /** the share of the query's words that were found */
  tokenCoverage: number;
  firstIndex: number;
};
export type SectionKey = 'conversations' | 'messages';

const NO_MATCH: MatchStrength = { tier: 0, tokenCoverage: 0, firstIndex: Number.MAX_SAFE_INTEGER };

const isWordSign = (sign: string | undefined) => sign !== undefined && /\w/.test(sign);
const isBoundary = (text: string, index: number) => isWordSign(text[index - 1]) !== isWordSign(text[index]);

function* occurrences(text: string, part: string) {
  for (let index = text.indexOf(part); index >= 0; index = text.indexOf(part, index + 1)) yield index;
}

function firstWhere(text: string, part: string, fits: (index: number) => boolean): number {
  for (const index of occurrences(text, part)) if (fits(index)) return index;
  return -1;
}

/** How well the text answers the query: as whole words, as its beginning, by words that begin with it, or anywhere inside. */
export function computeMatchStrength(query: string, text: string): MatchStrength {
  const wanted = foldText(query.trim());
  const given = foldText(text.trim());
  if (!wanted || !given) return NO_MATCH;
  const words = wanted.split(/\s+/);
  const inside = words.map((word) => given.indexOf(word)).filter((index) => index >= 0);
  const tokenCoverage = inside.length / words.length;

  const whole = firstWhere(given, wanted, (index) => isBoundary(given, index) && isBoundary(given, index + wanted.length));
  if (whole >= 0) return { tier: 4, tokenCoverage, firstIndex: whole };
  if (given.startsWith(wanted)) return { tier: 3, tokenCoverage, firstIndex: 0 };
  const begun = words.map((word) => firstWhere(given, word, (index) => isBoundary(given, index))).filter((index) => index >= 0);
  if (begun.length) return { tier: 2, tokenCoverage: begun.length / words.length, firstIndex: Math.min(...begun) };
  if (inside.length) return { tier: 1, tokenCoverage, firstIndex: Math.min(...inside) };
  return NO_MATCH;
}

const isBetter = (a: MatchStrength, b: MatchStrength) =>
  a.tier !== b.tier
    ? a.tier > b.tier
    : a.tokenCoverage !== b.tokenCoverage
      ? a.tokenCoverage > b.tokenCoverage
      : a.firstIndex < b.firstIndex;

const best = (query: string, texts: string[]) =>
  texts.map((text) => computeMatchStrength(query, text)).reduce((found, next) => (isBetter(next, found) ? next : found), NO_MATCH);

/** The sections that have something to show, the one with the better match first. */
export function getOrderedSectionsByRelevance(query: string, conversationTexts: string[], messageTexts: string[]): SectionKey[] {
  if (!conversationTexts.length) return messageTexts.length ? ['messages'] : [];
  if (!messageTexts.length) return ['conversations'];
  return isBetter(best(query, messageTexts), best(query, conversationTexts))
    ? ['messages', 'conversations']
    : ['conversations', 'messages'];
}
