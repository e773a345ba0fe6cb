/** The header by which some services want to know who asks. */
export const userAgent = (name: string): Record<string, string> => ({ 'User-Agent': name });
