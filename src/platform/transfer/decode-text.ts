/** A phone's own decoder knows UTF-8 alone. What the others need loads with the first text that is written in one of them. */
export async function decodeText(bytes: Uint8Array, charset: string): Promise<string> {
  if (/^utf-?8$/i.test(charset)) return new TextDecoder().decode(bytes);
  const { TextDecoder: Decoder } = await import('@exodus/bytes/encoding.js');
  return new Decoder(charset).decode(bytes);
}
