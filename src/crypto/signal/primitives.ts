/** Bytes that own their memory. */
export type Bytes = Uint8Array<ArrayBuffer>;

/** The public key has 33 bytes, 0x05 before the key itself; the private key has 32. */
export type KeyPair = { pubKey: Bytes; privKey: Bytes };

/** The curve of every key here. It takes public keys with and without their type byte, and gives them without. */
export type Curve = {
  keyPair(privateKey: Uint8Array): { pubKey: Bytes; privKey: Bytes };
  sharedSecret(publicKey: Uint8Array, privateKey: Uint8Array): Bytes;
  sign(privateKey: Uint8Array, message: Uint8Array): Bytes;
  signatureIsValid(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean;
};

/** All that the protocol takes from its surroundings besides storage. */
export type Primitives = {
  curve: Curve;
  randomBytes(length: number): Bytes;
  sha512(data: Uint8Array): Bytes;
  /** one key, for as many messages as there are */
  hmacSha256(key: Uint8Array): (message: Uint8Array) => Bytes;
  /** AES-256-CBC with PKCS#7 padding */
  aesCbc: {
    encrypt(key: Uint8Array, iv: Uint8Array, plaintext: Uint8Array): Bytes;
    decrypt(key: Uint8Array, iv: Uint8Array, ciphertext: Uint8Array): Bytes;
  };
  toBase64(bytes: Uint8Array): string;
  fromBase64(text: string): Bytes;
  /** milliseconds */
  now(): number;
};
