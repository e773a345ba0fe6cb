import { decodeHTMLStrict } from 'entities/decode';

/** What a page's source says, read once: who writes about signs has written theirs as text. What isn't known stays as it is. */
export const plainText = (source: string) => decodeHTMLStrict(source);
