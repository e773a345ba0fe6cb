import { Socket } from 'phoenix';
import { getDeviceId } from '@/api/session/device-id';
import { ensureToken, renewRefusedToken } from '@/api/session/token-refresh';
import type { ChatUser } from '@/chat/store/chat-state';
import type { UserData } from '@/chat/user-data';
import type { DeviceRepository } from '@/data/people/device-repository';
import { appState } from '@/platform/app/app-state';
import type { AppStateName } from '@/platform/app/app-state.types';
import { followUse } from '@/platform/app/in-use';
import { listeningUntil } from '@/platform/app/page-listeners';
import { events } from '@/platform/basics/events';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';
import { network } from '@/platform/network/network';
import { Transport } from '@/platform/network/web-socket';
import { ensureDeviceRow } from './device-registration';
import { topicsOf } from './topic-registry';

export type SocketContextValue = {
  /** the channel client's socket; its topics are lent out by `topicsOf` */
  socket: Socket | null;
  connectionStatus: 'disconnected' | 'connecting' | 'connected' | 'error';
  isConnected: boolean;
  networkStatus: boolean;
  error: string | null;
};

export type SocketInputs = {
  token: string;
  userId: string | undefined;
  /** The database is connected with the sync service. */
  isSyncing: boolean;
  devices: DeviceRepository | null;
};

export const noSocket: SocketContextValue = {
  socket: null,
  connectionStatus: 'disconnected',
  isConnected: false,
  networkStatus: true,
  error: null,
};

const HEARTBEAT_MS = 30_000;
const reconnectAfterMs = (attempt: number) => [1000, 2000, 5000][attempt - 1] ?? 10_000;

/** One socket while somebody is signed in, the app is in front, the device online and the database in step with the server. */
export class SocketConnection {
  private state: SocketContextValue = noSocket;
  private readonly listeners = new Set<() => void>();
  private inputs: SocketInputs = { token: '', userId: undefined, isSyncing: false, devices: null };
  private app: AppStateName = appState.current();
  private isStarted = false;
  /** the latest opening and what it was made for; whatever an earlier one still reports is ignored */
  private opening: { token: string; userId: string; socket?: Socket; end: AbortController } | undefined;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private failedOpenings = 0;
  private refusals = 0;

  /** `renew` takes over the signed-in person's new token, which then comes back as an input. */
  constructor(private readonly renew: (token: string, user: ChatUser) => void) {}

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Follows the app and the network from here on. Gives back the function that ends it, the socket included. */
  start = () => {
    this.isStarted = true;
    this.change({ networkStatus: network.isReachable() });
    const stops = [
      followUse((app) => {
        this.app = app;
        this.reconcile();
      }),
      network.onChange((networkStatus) => {
        this.change({ networkStatus });
        this.reconcile();
      }),
      events.on('tokenRefreshed', ({ token, user }) => {
        const { _id: id } = user as UserData;
        if (token !== this.inputs.token && id === this.inputs.userId) this.renew(token, { ...(user as UserData), id });
      }),
    ];
    this.reconcile();
    return () => {
      this.isStarted = false;
      for (const stop of stops) stop();
      this.tearDown();
    };
  };

  setInputs = (inputs: SocketInputs) => {
    this.inputs = inputs;
    this.reconcile();
  };

  private change(change: Partial<SocketContextValue>) {
    const next = { ...this.state, ...change };
    next.isConnected = next.connectionStatus === 'connected';
    if ((Object.keys(next) as (keyof SocketContextValue)[]).every((field) => next[field] === this.state[field])) return;
    this.state = next;
    for (const listener of [...this.listeners]) listener();
  }

  private reconcile() {
    const { token, userId, isSyncing } = this.inputs;
    const mayConnect = this.isStarted && token && userId && this.app !== 'background' && this.state.networkStatus && isSyncing;
    if (!mayConnect) return this.tearDown();
    if (this.opening?.token === token && this.opening.userId === userId) return;
    this.tearDown();
    void this.open(token, userId);
  }

  private tearDown() {
    clearTimeout(this.retry);
    const { opening } = this;
    this.opening = undefined;
    opening?.end.abort();
    if (opening?.socket) {
      opening.socket.disconnect();
      topicsOf(opening.socket).end();
    }
    this.change({ socket: null, connectionStatus: 'disconnected', error: null });
  }

  private async open(token: string, userId: string) {
    const opening: NonNullable<typeof this.opening> = { token, userId, end: new AbortController() };
    this.opening = opening;
    this.change({ connectionStatus: 'connecting', error: null });
    try {
      // The server refuses an expired token without saying why. A refresh changes the inputs, and with them the opening.
      const tokenState = await ensureToken();
      if (this.opening !== opening) return;
      if (tokenState !== 'valid')
        return this.fail(tokenState === 'refused' ? 'Authentication failed' : 'The server is unreachable', opening);
      const deviceId = await getDeviceId();
      if (this.opening !== opening) return;
      const socket = listeningUntil(opening.end.signal, () => this.createSocket(token, deviceId));
      opening.socket = socket;
      const isCurrent = () => this.opening === opening;
      socket.onOpen(() => void this.opened(opening, deviceId));
      socket.onError((error) => {
        if (!isCurrent()) return;
        this.change({ connectionStatus: 'error', error: `Connection error: ${describe(error)}` });
      });
      socket.onClose(() => {
        if (!isCurrent()) return;
        this.change({ connectionStatus: 'disconnected' });
        void this.checkToken(opening);
      });
      // A connection outlives its token: it goes on receiving, but what is asked over it is refused.
      socket.onMessage((message) => {
        if (isCurrent() && isTokenRefusal(message)) void renewRefusedToken();
      });
      socket.connect();
      this.change({ socket });
    } catch (failure) {
      log.error('🔌 Failed to create socket:', failure);
      if (this.opening === opening) this.fail('Failed to create socket connection', opening);
    }
  }

  private createSocket(token: string, deviceId: string) {
    return new Socket(`${settings.serverUrl.replace(/^http/, 'ws')}/socket`, {
      transport: Transport as never,
      params: {
        token,
        device_id: deviceId,
        client_info: { type: 'mobile', os: process.env.EXPO_OS ?? 'node', app: 'chat', version: '1.0' },
      },
      heartbeatIntervalMs: HEARTBEAT_MS,
      reconnectAfterMs,
    });
  }

  private fail(error: string, opening: typeof this.opening) {
    this.change({ connectionStatus: 'error', error });
    this.retry = setTimeout(
      () => {
        if (this.opening !== opening) return;
        this.opening = undefined;
        this.reconcile();
      },
      reconnectAfterMs(++this.failedOpenings),
    );
  }

  private async opened(opening: NonNullable<typeof this.opening>, deviceId: string) {
    this.failedOpenings = 0;
    this.refusals = 0;
    const { devices } = this.inputs;
    if (devices)
      await ensureDeviceRow(devices, () => this.inputs.isSyncing, opening.userId, deviceId).catch((failure) =>
        log.error('🔌 Failed to create device record:', failure),
      );
    // The connection may have gone while the device was being registered.
    if (this.opening === opening && opening.socket?.isConnected()) this.change({ connectionStatus: 'connected', error: null });
  }

  /**
   * The channel client tries again for ever, with the same token. One that has expired meanwhile is renewed here, and so is one that
   * the server refuses although this device's clock holds it to be good.
   */
  private async checkToken(opening: typeof this.opening) {
    if (++this.refusals > 1) await renewRefusedToken();
    if ((await ensureToken()) !== 'refused' || this.opening !== opening) return;
    opening?.socket?.disconnect();
    this.change({ connectionStatus: 'error', error: 'Authentication failed' });
  }
}

/** Only the server's own answers count: what others send may hold anything, and every new token means a new connection. */
const isTokenRefusal = (message: unknown) => {
  const { event, payload } = message as { event: string; payload: unknown };
  return event === 'phx_reply' && isRecord(payload) && isRecord(payload.response) && payload.response.code === 'AUTH_REQUIRED';
};

const describe = (error: unknown) => {
  if (typeof error === 'string') return error;
  const { message } = (error ?? {}) as { message?: unknown };
  return typeof message === 'string' && message ? message : 'unknown';
};
