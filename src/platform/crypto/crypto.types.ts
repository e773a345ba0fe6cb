/** Bytes that own their memory. */
export type Bytes = Uint8Array<ArrayBuffer>;

/** The small work of a single message: synchronous, so that a message costs no promises. Wrong lengths and malformed keys throw. */
export type Primitives = {
  /** from the system's secure source; throws where there is none */
  randomBytes(length: number): Bytes;
  ed25519: {
    /** the 32-byte public key of a 32-byte seed */
    publicKey(seed: Uint8Array): Bytes;
    sign(seed: Uint8Array, message: Uint8Array): Bytes;
    /** Answers false for whatever doesn't verify, malformed keys and signatures included. */
    verify(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean;
  };
  /** X25519(scalar, u); throws when the result is all zero */
  x25519(scalar: Uint8Array, u: Uint8Array): Bytes;
  sha256(data: Uint8Array): Bytes;
  sha512(data: Uint8Array): Bytes;
  /** One key, for as many messages as there are: preparing it costs as much as a short message. */
  hmacSha256(key: Uint8Array): (message: Uint8Array) => Bytes;
  /** AES-256-CBC with PKCS#7 padding */
  aesCbc: {
    encrypt(key: Uint8Array, iv: Uint8Array, plaintext: Uint8Array): Bytes;
    decrypt(key: Uint8Array, iv: Uint8Array, ciphertext: Uint8Array): Bytes;
  };
};

/** The long work: passphrases and whole files. */
export type AsyncPrimitives = {
  pbkdf2Sha256(password: Uint8Array, salt: Uint8Array, iterations: number, length: number): Promise<Bytes>;
  /** AES-256-GCM; the sealed form is the ciphertext followed by the 16-byte tag. */
  aesGcm: {
    seal(key: Uint8Array, iv: Uint8Array, plaintext: Uint8Array, associated?: Uint8Array): Promise<Bytes>;
    /** Rejects when key, iv, ciphertext, tag or associated data don't belong together. */
    open(key: Uint8Array, iv: Uint8Array, sealed: Uint8Array, associated?: Uint8Array): Promise<Bytes>;
  };
};
