/** Chinese, Japanese and Korean. */
const FAMILY_FIRST = /^[\u3005-\u3007\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af\uf900-\ufaff]+$/;

type Names = { firstName?: string | null; lastName?: string | null };

/** First and last name, as far as there are any, in the order in which their script has them. */
export function fullName({ firstName, lastName }: Names): string {
  const [first, last] = [firstName, lastName].map((name) => name?.trim() ?? '') as [string, string];
  return FAMILY_FIRST.test(first) && FAMILY_FIRST.test(last) ? last + first : [first, last].filter(Boolean).join(' ');
}
