/**
 * Passes on to the browser's own fetch, whose answers can be read as a stream.
 */
export const streamingFetch = (address: string, options?: RequestInit) => globalThis.fetch(address, options);
