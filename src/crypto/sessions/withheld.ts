import { E2EError } from '../e2e-error';

type Reason =
  /** a new identity of somebody whom the writer has verified, or of the writer's own, to which they haven't agreed */
  | 'not-agreed'
  /** it was written for a former identity, or for the person's other devices, and was read there */
  | 'read-before'
  /** its writer has verified its readers, and this identity isn't one of theirs */
  | 'not-meant'
  /** the server names somebody as a member of a group whom the writer can't see there */
  | 'not-shown'
  /** it was written to a group that the server now calls a chat for two */
  | 'no-group';

/** What could be encrypted, but must not leave for those whom the server names now. */
export class Withheld extends E2EError {
  constructor(
    readonly reason: Reason,
    readonly userId: string,
  ) {
    super(`Withheld from ${userId}: ${reason}`);
  }
}

const isWithheldAs =
  (reason: Reason) =>
  (failure: unknown): failure is Withheld =>
    failure instanceof Withheld && failure.reason === reason;
export const awaitsAgreement = isWithheldAs('not-agreed');
export const hasHiddenReader = isWithheldAs('not-shown');
