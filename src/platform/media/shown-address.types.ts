/**
 * Under which address views can load what lies at this one: empty until that is known, which takes a moment for a file in a browser.
 * Every other address stays as it is.
 */
export type UseShownAddress = (address: string) => string;
