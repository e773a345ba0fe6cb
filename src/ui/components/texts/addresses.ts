/** A website or somebody's mail address, up to the next blank. */
export const ADDRESS = /\b(?:https?:\/\/|www\.)[^\s<>"]{1,2000}|\b[\w.+-]{1,64}@(?:[a-z\d-]{1,63}\.){1,8}[a-z]{2,24}\b/gi;

/** Without the signs that end a sentence. */
export const withoutEnd = (address: string) => address.replace(/[.,;:!?'"’”»)\]}…]+$/, '');

/** What a press on it opens. */
export function linkOf(address: string): string {
  if (/^https?:/i.test(address)) return address;
  return /^www\./i.test(address) ? `https://${address}` : `mailto:${address}`;
}
