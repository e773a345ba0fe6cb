/** Chinese, Japanese and Korean. */
const LETTERS = '\u3005-\u3007\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af\uf900-\ufaff';
const FAMILY_FIRST = new RegExp(`^[${LETTERS}]+$`);

type Names = { firstName?: string | null; lastName?: string | null };

/** First and last name, as far as there are any, in the order in which their script has them. */
export function fullName({ firstName, lastName }: Names): string {
  const [first, last] = [firstName, lastName].map((name) => name?.trim() ?? '') as [string, string];
  return FAMILY_FIRST.test(first) && FAMILY_FIRST.test(last) ? last + first : [first, last].filter(Boolean).join(' ');
}

/** In SQL the last name, with the first one behind it where such a name is written in one piece: it is sought as it is shown. */
export function lastNameSought(first: string, last: string): string {
  const isFamilyFirst = (name: string) => `${name} GLOB '[${LETTERS}]*' AND ${name} NOT GLOB '*[^${LETTERS}]*'`;
  return `CASE WHEN ${isFamilyFirst(first)} AND ${isFamilyFirst(last)} THEN ${last} || ${first} ELSE ${last} END`;
}
