import { areCompared, type SignalIdentityKeyStore } from './identity-key-store';

/**
 * Who may pass on what others said, and to whom. Whoever is new speaks for themselves, and is seen to. But what was said by others they neither
 * bring nor get until the person has agreed to them: on one's own devices always, on a friend's once the friend was verified.
 */
export class TrustedIdentities {
  constructor(
    private readonly identities: Pick<SignalIdentityKeyStore, 'getKnownIdentities'>,
    private readonly ownId: string,
  ) {}

  /** Tells through which hands the person's words may have come. */
  async of(userId: string): Promise<(identity: string) => boolean> {
    const known = await this.identities.getKnownIdentities([userId]);
    const isOwn = userId === this.ownId;
    // Before this device has looked around, and while nobody compares numbers, whoever is met is trusted.
    if (isOwn ? !known.some(({ trustLevel }) => trustLevel === 'verified') : !areCompared(known)) return () => true;
    const trusted = known.filter(({ trustLevel, needsAgreement }) => (isOwn ? trustLevel === 'verified' : !needsAgreement));
    return (identity) => trusted.some(({ fingerprint }) => fingerprint === identity);
  }

  /**
   * Since when a friend's words need trusted hands here. Older ones may be of devices that were gone before this one could meet them. Empty
   * while the person has yet to agree to all that the friend has.
   */
  async comparedAt(userId: string): Promise<string> {
    const known = await this.identities.getKnownIdentities([userId]);
    return known.flatMap(({ verifiedAt }) => verifiedAt ?? []).sort()[0] ?? '';
  }

  /**
   * The identities that a text for these people is for, when the writer has verified all of them: their other devices don't know that, nor
   * do the readers'. Where one was never compared, that one's next device reads along in any case.
   */
  async readersAmong(findReaders: () => Promise<string[]> | string[]): Promise<string[] | undefined> {
    if (!areCompared(await this.identities.getKnownIdentities([this.ownId]))) return undefined;
    const userIds = (await findReaders()).filter((id) => id !== this.ownId);
    const known = await this.identities.getKnownIdentities(userIds);
    const isCompared = (id: string) => areCompared(known.filter(({ userId }) => userId === id));
    return userIds.length && userIds.every(isCompared)
      ? known.flatMap(({ needsAgreement, fingerprint }) => (needsAgreement ? [] : fingerprint))
      : undefined;
  }
}
