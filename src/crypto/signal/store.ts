import type { Bytes, KeyPair } from './primitives';

/** A remote device: its user's name and a device number. */
export class ProtocolAddress {
  constructor(
    readonly name: string,
    readonly deviceNumber: number,
  ) {}

  toString = () => `${this.name}.${this.deviceNumber}`;
}

export type Direction = 'sending' | 'receiving';

/**
 * Where the protocol keeps what lasts. Devices are named by the text of their address.
 * All that happens to one device's session must come one after another, from load to store.
 * Key pairs are handed out as copies: their private halves are wiped after use.
 */
export type ProtocolStore = {
  /** The public half alone: messages on an established session need no secret of ours but the session's own. */
  getIdentityKey(): Promise<Bytes>;
  getIdentityKeyPair(): Promise<KeyPair>;
  getLocalRegistrationId(): Promise<number>;
  /** Only answers. A device that was never met is trusted. */
  isTrustedIdentity(address: string, identityKey: Bytes, direction: Direction): Promise<boolean>;
  saveIdentity(address: string, identityKey: Bytes): Promise<boolean>;
  /**
   * Whether messages still open on a session with this identity. Those of a former one may be late. But once the person has verified the
   * present one, whoever else had a session in the device's name must be shut out.
   */
  mayStillWrite(address: string, identityKey: Bytes): Promise<boolean>;
  /** Nothing when this device has no such key; a key store that can't be read is a failure. */
  loadPreKey(keyId: number): Promise<KeyPair | undefined>;
  removePreKey(keyId: number): Promise<void>;
  loadSignedPreKey(keyId: number): Promise<KeyPair | undefined>;
  loadSession(address: string): Promise<unknown>;
  /** An answer shows that the device has read what was written to it. */
  storeSession(address: string, record: string, isAnswer?: boolean): Promise<void>;
};
