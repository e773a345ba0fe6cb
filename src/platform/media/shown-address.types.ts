/** A picture that somebody else chose, and how many points it may have: what is larger fills the memory as soon as it is drawn. */
export type MostPoints = number;

/**
 * Under which address views can load what lies at this one: empty until that is known, which takes a moment for a file in a browser, and for
 * a picture there. For one that is too large it is an address with nothing behind it.
 */
export type UseShownAddress = (address: string, mostPoints?: MostPoints) => string;
