import { isUnanswered } from '@/api/requests/unanswered';
import type { Database, Queries } from '@/data/database';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { fromBase64 } from '@/platform/crypto/base64';
import { E2EError } from '../e2e-error';
import { DeviceLists } from '../keys/device-lists';
import { fetchUserDevices, type UserDevice } from '../keys/key-server';
import { clearPendingPreKeys, type SessionRecord, writeRecord } from '../signal/record';
import type { SessionCipher } from '../signal/session-cipher';
import { type Device, normalizeDeviceId, parseSignalAddress } from './device-address';
import { encryptForDevices, encryptOnNewSession, type Plain } from './encrypt-for-devices';
import { keepWithin, type Open, openTogether } from './open-together';
import { createProtocolStore } from './protocol-store';
import { changeSessions, openBy, type Pairwise, rebuildSession, requireBundle, startSession } from './session-changes';
import { SignalSessionStore } from './session-store';

export type SessionWithDevice = Device & { hasSession: true };
/** What goes between us and one remote device. Each call waits for its turn. */
export type PairwiseCipher = Pick<SessionCipher, 'encrypt'> & Record<'decryptWhisperMessage' | 'decryptPreKeyWhisperMessage', Open<string>>;

const DEVICES_KEPT_MS = 120_000;

/** Owns the sessions between this device and all others, the user's own others included. Devices go by the server's ids for them. */
export class SessionBuilderService {
  readonly base64ToArrayBuffer = fromBase64;
  readonly normalizeDeviceId = normalizeDeviceId;
  readonly parseSignalAddress = parseSignalAddress;
  private readonly sessions: SignalSessionStore;
  private readonly ciphers = new Map<string, PairwiseCipher>();
  private readonly deviceLists = new Map<string, { devices: UserDevice[]; timestamp: number }>();
  private readonly building = new Map<string, Promise<void>>();

  constructor(private readonly db: Database) {
    this.sessions = new SignalSessionStore(db);
  }

  async getCachedDevices(userId: string): Promise<UserDevice[]> {
    const cached = this.deviceLists.get(userId);
    if (cached && clock.now() - cached.timestamp < DEVICES_KEPT_MS) return cached.devices;
    const timestamp = clock.now();
    const devices = await fetchUserDevices(userId);
    this.deviceLists.set(userId, { devices, timestamp });
    await this.noteDevices(userId, devices, timestamp);
    return devices;
  }

  /** Writes down which devices somebody had when the server was asked. */
  async noteDevices(userId: string, devices: { deviceId: string }[], askedAt: number) {
    const ids = devices.map(({ deviceId }) => normalizeDeviceId(deviceId));
    await this.db.transaction((tx) => new DeviceLists(tx).note(userId, ids, askedAt));
  }

  invalidateDeviceCache(userId: string) {
    this.deviceLists.delete(userId);
  }

  forgetDevices = () => this.deviceLists.clear();

  /** A sender's device that the cached list lacks is new: the list is fetched again, or the answer would miss it. */
  noteDevice({ userId, deviceId }: Device) {
    const cached = this.deviceLists.get(userId);
    if (!cached?.devices.some((device) => device.deviceId === deviceId)) this.invalidateDeviceCache(userId);
  }

  getAddressKey = (userId: string, deviceId: string) => `${userId}:${deviceId}`;

  /** @public */
  createProtocolStore = (boundDeviceId: string) => createProtocolStore(this.db, boundDeviceId);

  hasSession = (userId: string, deviceId: string) => this.sessions.containsSession({ userId, deviceId: normalizeDeviceId(deviceId) });

  getSessionCipher(userId: string, deviceId: string): PairwiseCipher {
    const key = this.getAddressKey(userId, deviceId);
    const known = this.ciphers.get(key);
    if (known) return known;
    const device = { userId, deviceId };
    const run = <Result>(use: (session: Pairwise, tx: Queries) => Promise<Result>) =>
      changeSessions(this.db, [device], (pairwise, tx) => use(pairwise(device), tx));
    const cipher: PairwiseCipher = {
      encrypt: (plaintext, options) =>
        changeSessions(this.db, [device], async (pairwise) => {
          await pairwise(device).store.requireAgreement();
          return pairwise(device).cipher.encrypt(plaintext, options);
        }),
      decryptWhisperMessage: openTogether((task) =>
        run((session, tx) => task((body) => openBy(session, (cipher) => cipher.decryptWhisperMessage(body)), tx)),
      ),
      decryptPreKeyWhisperMessage: (body, keep) =>
        run(async (session, tx) => keepWithin(tx, await openBy(session, (cipher) => cipher.decryptPreKeyWhisperMessage(body)), keep)),
    };
    this.ciphers.set(key, cipher);
    return cipher;
  }

  /** Starts a session from the device's published keys. Former ones still open what is on its way. */
  async buildSession(userId: string, deviceId: string) {
    const device = { userId, deviceId };
    const bundle = await requireBundle(device);
    await changeSessions(this.db, [device], (pairwise) => startSession(pairwise(device), device, bundle));
  }

  rebuildSession = (userId: string, deviceId: string) => rebuildSession(this.db, { userId, deviceId });

  /** The user's devices that there is a session with now. One that can't be had is left out. */
  async ensureSessionsWithUser(userId: string): Promise<SessionWithDevice[]> {
    const devices = await this.getCachedDevices(userId);
    if (devices.length === 0) {
      this.invalidateDeviceCache(userId);
      throw new E2EError(`No devices found for user ${userId}`, 'NO_RECIPIENT_DEVICES');
    }
    return this.ensureSessions(userId, devices, `with ${userId}:`);
  }

  async getOwnOtherDeviceSessions(currentDeviceId: string, userId: string): Promise<SessionWithDevice[]> {
    const others = (await this.getCachedDevices(userId)).filter(({ deviceId }) => deviceId !== currentDeviceId);
    return this.ensureSessions(userId, others, 'with own device ');
  }

  private async ensureSessions(userId: string, devices: UserDevice[], withWhom: string): Promise<SessionWithDevice[]> {
    const known = new Set(await this.getSessionDeviceIds(userId));
    let unanswered: unknown;
    const ensured = await Promise.all(
      devices.map(async ({ deviceId }) => {
        try {
          if (!known.has(normalizeDeviceId(deviceId))) await this.buildMissingSession({ userId, deviceId });
          return [{ userId, deviceId, hasSession: true as const }];
        } catch (failure) {
          log.error(`[E2E] Failed to build session ${withWhom}${deviceId}`, failure);
          if (isUnanswered(failure)) unanswered = failure;
          return [];
        }
      }),
    );
    const sessions = ensured.flat();
    // While the server can't be asked for keys, nobody can say that there are none.
    if (!sessions.length && unanswered) throw unanswered;
    return sessions;
  }

  /** Several first messages at once need one session only. */
  private buildMissingSession(device: Device): Promise<void> {
    const key = this.getAddressKey(device.userId, device.deviceId);
    const running = this.building.get(key);
    if (running) return running;
    const build = async () => {
      // A build that ended a moment ago may have made the session already.
      if (await this.hasSession(device.userId, device.deviceId)) return;
      const bundle = await requireBundle(device);
      await changeSessions(this.db, [device], async (pairwise) => {
        const { store, address } = pairwise(device);
        if (!(await store.loadSession(address.toString()))) await startSession(pairwise(device), device, bundle);
      });
    };
    const started = build().finally(() => this.building.delete(key));
    this.building.set(key, started);
    return started;
  }

  clearSessionCache(userId: string, deviceId: string) {
    this.ciphers.delete(this.getAddressKey(userId, deviceId));
  }

  clearAllSessionCaches() {
    this.ciphers.clear();
    this.deviceLists.clear();
  }

  async deleteSession(userId: string, deviceId: string) {
    this.clearSessionCache(userId, deviceId);
    const address = { userId, deviceId: normalizeDeviceId(deviceId) };
    await changeSessions(this.db, [{ userId, deviceId }], (_pairwise, tx) => new SignalSessionStore(tx).deleteSession(address));
  }

  /** One text for many devices, for messages that may get lost: each carries its session's set-up until the other side answers. */
  encryptForDevices = (devices: Device[], plaintext: Plain, name?: string, writerId?: string) =>
    encryptForDevices(this.db, devices, plaintext, { name, writerId });

  /** For a device that can't read what goes out on the present session. */
  encryptOnNewSession = (device: Device, plaintext: Uint8Array, name?: string) => encryptOnNewSession(this.db, device, plaintext, { name });

  /** From now on messages to the device don't set the session up any more. Gives whether they would have. */
  clearPendingPreKey(userId: string, deviceId: string): Promise<boolean> {
    const address = { userId, deviceId: normalizeDeviceId(deviceId) };
    return changeSessions(this.db, [{ userId, deviceId }], async (_pairwise, tx) => {
      const sessions = new SignalSessionStore(tx);
      const record = this.parseSessionRecord(await sessions.loadSession(address));
      if (!record?.sessions || !clearPendingPreKeys(record)) return false;
      await sessions.storeSession(address, this.serializeSessionRecord(record));
      return true;
    });
  }

  parseSessionRecord(record: unknown): SessionRecord | undefined {
    if (typeof record === 'object' && record) return record as SessionRecord;
    if (typeof record !== 'string') return undefined;
    try {
      return JSON.parse(record);
    } catch (failure) {
      log.warn('[SessionBuilder] Failed to parse session record:', failure);
      return undefined;
    }
  }

  serializeSessionRecord = (record: SessionRecord | string) => (typeof record === 'string' ? record : writeRecord(record));

  /** @public */
  async deleteAllSessionsWithUser(userId: string) {
    for (const key of this.ciphers.keys()) if (key.startsWith(`${userId}:`)) this.ciphers.delete(key);
    const devices = (await this.getSessionDeviceIds(userId)).map((deviceId) => ({ userId, deviceId }));
    await changeSessions(this.db, devices, (_pairwise, tx) => new SignalSessionStore(tx).deleteAllSessionsForUser(userId));
  }

  /** the normalised ids */
  getSessionDeviceIds = (userId: string) => this.sessions.getSessionDeviceIds(userId);
}
