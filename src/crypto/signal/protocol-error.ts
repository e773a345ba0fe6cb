export type Reason =
  /** the other device shows another identity key than the known one, or writes on a session of another one than the verified */
  | 'untrusted-identity'
  /** no session to write on, or none yet that the other side has written on */
  | 'no-session'
  /** the other side knows our sessions, but this message belongs to none of them: forged, read long ago, or its session's first message is missing */
  | 'unknown-session'
  /** more messages are missing before this one than a chain skips */
  | 'too-far-ahead'
  /** the message was read before, or given up */
  | 'repeated'
  /** a first message for a prekey that is used up, or that this device no longer has */
  | 'missing-prekey'
  /** the authentication code or a signature is wrong */
  | 'forged'
  /** not a message, bundle or key of this protocol */
  | 'malformed';

/** Why the protocol refused. Whatever else is thrown comes from storage or primitives, and may pass. */
export class ProtocolError extends Error {
  override readonly name = 'ProtocolError';

  constructor(
    readonly reason: Reason,
    message: string,
  ) {
    super(message);
  }
}

export const untrustedIdentity = () => new ProtocolError('untrusted-identity', 'Untrusted identity key');
