/** Fails for a character set that nobody knows. */
export const decodeText = async (bytes: Uint8Array, charset: string) => new TextDecoder(charset).decode(bytes);
