/**
 * What is stored of the sessions with one remote device, as JSON text. Keys are base64, but for the names of the sessions:
 * each is its base key as binary text. They stand in the order in which they came. At most one session is open, the one that messages go
 * out on; closed ones still read what was on its way.
 */
export type SessionRecord = { sessions: Record<string, Session>; version: 'v1' };

export type Session = {
  indexInfo: {
    /** when it was closed, in milliseconds; -1 while it is open */
    closed: number;
    remoteIdentityKey: string;
    baseKey: string;
    /** who made the base key */
    baseKeyType: typeof OURS | typeof THEIRS;
  };
  registrationId: number;
  currentRatchet: {
    rootKey: string;
    ephemeralKeyPair: { pubKey: string; privKey: string };
    lastRemoteEphemeralKey: string;
    previousCounter: number;
  };
  /** While it is there, messages carry what the other side needs to set the session up. */
  pendingPreKey?: PendingPreKey;
  /** the closed receiving chains, oldest first */
  oldRatchetList: { ephemeralKey: string; added: number }[];
  /** by their ratchet key */
  chains: Record<string, Chain>;
};

export type PendingPreKey = { baseKey: string; preKeyId?: number; signedKeyId: number };

export type Chain = {
  chainType: typeof SENDING | typeof RECEIVING;
  /** The counter is the number of the last message, -1 before the first. A closed chain has no key. */
  chainKey: { key?: string; counter: number };
  /** seeds of the messages that were skipped, by their numbers */
  messageKeys: Record<string, string>;
};

export const OURS = 1;
export const THEIRS = 2;
export const SENDING = 1;
export const RECEIVING = 2;

const OPEN = -1;
/** Closed sessions that still open late messages. */
const MAX_CLOSED = 20;
/** Of older ones that others started the names stay, for as long as the signed prekey that their first messages would open with again. */
const MAX_KNOWN = 200;
const KNOWN_FOR_MS = 30 * 86_400_000;
/** Messages on the open session that the other side may leave unanswered while it writes on a closed one. */
const MAX_UNANSWERED = 20;

/** Always a copy: nothing that happens to it is stored before the caller says so. Unreadable text is as good as none. */
export function readRecord(text: unknown): SessionRecord {
  try {
    const record = JSON.parse(text as string);
    if (typeof record?.sessions === 'object' && record.sessions) return record;
  } catch {
    // Unreadable: treated as no record, so that a new session is made.
  }
  return { sessions: {}, version: 'v1' };
}

export const writeRecord = (record: SessionRecord) => JSON.stringify(record);

export const openSession = ({ sessions }: SessionRecord) => Object.values(sessions).find(({ indexInfo }) => indexInfo.closed === OPEN);

/** The open session first, then the closed ones, the latest first. */
export function byAge({ sessions }: SessionRecord): [name: string, Session][] {
  const age = ([, { indexInfo }]: [string, Session]) => (indexInfo.closed === OPEN ? Number.MAX_VALUE : indexInfo.closed);
  return Object.entries(sessions).sort((a, b) => age(b) - age(a));
}

/** Adds a session as the open one. The former one is closed, or dropped if no message ever went either way. */
export function addSession(record: SessionRecord, baseKey: string, session: Session, now: number) {
  for (const [name, former] of Object.entries(record.sessions)) {
    if (former.indexInfo.closed !== OPEN) continue;
    if (isUnused(former)) delete record.sessions[name];
    else former.indexInfo.closed = now;
  }
  record.sessions[baseKey] = session;
  for (const [rank, [name, { indexInfo }]] of byAge(record).entries()) {
    if (rank <= MAX_CLOSED) continue;
    const mayComeAgain = indexInfo.baseKeyType === THEIRS && rank <= MAX_KNOWN && indexInfo.closed > now - KNOWN_FOR_MS;
    if (mayComeAgain) record.sessions[name] = spent(indexInfo);
    else delete record.sessions[name];
  }
}

/** A session of which only the name is left. */
const spent = (indexInfo: Session['indexInfo']): Session => ({
  indexInfo,
  registrationId: 0,
  currentRatchet: { rootKey: '', ephemeralKeyPair: { pubKey: '', privKey: '' }, lastRemoteEphemeralKey: '', previousCounter: 0 },
  oldRatchetList: [],
  chains: {},
});

export const isSpent = ({ chains }: Session) => Object.keys(chains).length === 0;

/**
 * The other side has written on a session. On a closed one that is mostly a late message, and leaves the open session alone. But when both
 * sides start a session at once, each goes over to the other's. Each would then write on a session of its own for ever, and as no ratchet
 * turns without an answer, no key would ever be renewed.
 */
export function noteUse(record: SessionRecord, session: Session, isFirstAnswer: boolean, now: number) {
  if (session.indexInfo.closed === OPEN) return;
  // Moves the session to the end of the order in which closed ones are dropped.
  session.indexInfo.closed = now;
  const current = openSession(record);
  if (!current) return;
  if (isFirstAnswer && haveCrossed(record, session, current)) {
    // The answer shows that both sides have both sessions, and both prefer the same one.
    if (session.indexInfo.baseKey < current.indexInfo.baseKey) return;
    current.indexInfo.closed = now;
    session.indexInfo.closed = OPEN;
  } else if (unanswered(current) > MAX_UNANSWERED) {
    // Messages that overtake each other can part the two all the same. Our next one starts a session that reunites them.
    current.indexInfo.closed = now;
  }
}

/** Whether their open session may have been started before they knew our latest one. */
function haveCrossed({ sessions }: SessionRecord, ours: Session, theirs: Session): boolean {
  const latest = Object.values(sessions)
    .filter(({ indexInfo }) => indexInfo.baseKeyType === OURS)
    .at(-1);
  const isSameDevice = ours.indexInfo.remoteIdentityKey === theirs.indexInfo.remoteIdentityKey;
  return ours === latest && theirs.indexInfo.baseKeyType === THEIRS && isSameDevice;
}

/** How many messages we have written since their last answer. */
const unanswered = ({ chains, currentRatchet }: Session) => (chains[currentRatchet.ephemeralKeyPair.pubKey]?.chainKey.counter ?? -1) + 1;

/** Whether no message ever went either way. */
export const isUnused = ({ chains }: Session) => Object.values(chains).every(({ chainKey }) => chainKey.counter < 0);

/** Whether the other side has shown that it knows the session. */
export const isAnswered = ({ chains }: Session) => Object.values(chains).some(({ chainType }) => chainType === RECEIVING);

/** Gives whether there was anything to clear. */
export function clearPendingPreKeys({ sessions }: SessionRecord): boolean {
  const pending = Object.values(sessions).filter((session) => session.pendingPreKey);
  for (const session of pending) delete session.pendingPreKey;
  return pending.length > 0;
}
