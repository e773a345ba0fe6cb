/** A browser says itself who asks, and refuses to say anything else. */
export const userAgent = (_name: string): Record<string, string> => ({});
