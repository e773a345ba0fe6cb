import { log, reasonOf } from '@/platform/basics/log';
import { sendRequest } from '@/platform/network/send-request';
import type { Answer, Request } from '@/platform/network/send-request.types';
import { UNREACHABLE } from '../session/auth-requests';
import { hasSignedOut, useToken } from '../session/auth-token';
import { useErrorDialog } from '../session/error-dialog';
import { readSession } from '../session/session';
import { ensureToken, renewRefusedToken } from '../session/token-refresh';

const HEADERS = {
  'Content-Type': 'application/json',
  Accept: 'application/json; charset=utf-8',
  'Cache-Control': 'no-cache, no-store, must-revalidate',
  Pragma: 'no-cache',
};
const TIMEOUT_MS = 5000;

const { showErrorDialog } = useErrorDialog();
const { removeToken } = useToken();

type Settings = Partial<Pick<Request, 'headers' | 'timeout' | 'signal' | 'onSent'>> & {
  /** what stands behind the address's question mark */
  params?: Record<string, string | number | undefined>;
  /** Which statuses are an answer and no failure. */
  validateStatus?: (status: number) => boolean;
  /** The body goes out as it is. */
  isReady?: boolean;
};
type Call = Settings & { method: string; url: string; data?: unknown };
// biome-ignore lint/suspicious/noExplicitAny: what an answer holds is for its reader to check
export type Response<Data = any> = Omit<Answer, 'text'> & { data: Data; request: Request };

/** A request that failed. There is no `response` when the server didn't answer. */
export class RequestError extends Error {
  readonly name = 'RequestError';
  constructor(
    message: string,
    readonly response?: Pick<Response, 'status' | 'data'>,
  ) {
    super(message);
  }
}

/** The request never left: its token can't be renewed any more. */
export class SessionOver extends RequestError {
  constructor() {
    super('Authentication failed. Please log in again.');
  }
}

function addressOf({ url, params = {} }: Call) {
  const given = Object.entries(params).flatMap(([name, value]) => (value === undefined ? [] : [[name, `${value}`]]));
  return given.length ? `${url}?${new URLSearchParams(given)}` : url;
}

const INVALID_TOKEN = 'Invalid token';

/** The server speaks JSON, but for one sentence. A network that blocks, or wants its own sign-in first, answers with a page in its place. */
function read(text: string): unknown {
  if (!text || text === INVALID_TOKEN) return text;
  try {
    return JSON.parse(text);
  } catch {
    throw new RequestError(UNREACHABLE);
  }
}

async function send(call: Call): Promise<Response> {
  const { method, data, isReady, headers, timeout = TIMEOUT_MS, signal, onSent } = call;
  if (await readSession()) {
    const state = await ensureToken();
    if (state === 'unreachable') throw new RequestError(UNREACHABLE);
    if (state === 'refused') {
      log.error('Token validation and refresh failed');
      await tellEnd(call);
      throw new SessionOver();
    }
  }
  // Read anew each time, so that the request after a refresh carries the new token.
  const token = (await readSession())?.token;
  if (!token) log.warn('A request goes out without a session.');
  const authorization = token && { Authorization: `Bearer ${token}` };
  const body = isReady || data === undefined ? data : JSON.stringify(data);
  const request = { method, url: addressOf(call), headers: { ...headers, ...HEADERS, ...authorization }, body, timeout, signal, onSent };
  const { text, ...answer } = await apiClient.send(request).catch((failure) => {
    throw new RequestError(reasonOf(failure));
  });
  const response = { ...answer, data: read(text), request };
  const { validateStatus = (status) => status >= 200 && status < 300 } = call;
  if (!validateStatus(response.status)) throw new RequestError(`Request failed with status code ${response.status}`, response);
  return response;
}

const sentToken = ({ request }: Response) => String(request.headers.Authorization).replace('Bearer ', '');

/** One that is refused for its token goes out once more under a new one. Nothing else is tried again. */
async function request(call: Call): Promise<Response> {
  try {
    return await send(call);
  } catch (failure) {
    const response = (failure as RequestError).response as Response | undefined;
    if (response?.status !== 401) throw failure;
    const sent = sentToken(response);
    const state = await renewRefusedToken(sent);
    const current = (await readSession())?.token;
    if (state === 'valid' && current && current !== sent) return request(call);
    if (state === 'refused' || (state === 'valid' && response.data === INVALID_TOKEN)) await tellEnd(call);
    throw failure;
  }
}

async function tellEnd({ validateStatus }: Call) {
  // Who takes a refusal for an answer, or has signed out meanwhile, needn't hear of it.
  if (validateStatus?.(401) || hasSignedOut() || !(await readSession())) return;
  showErrorDialog({
    message: 'Your session has ended. Please log back in to continue.',
    buttonText: 'Login',
    onButtonPress: () => void removeToken(),
  });
}

// biome-ignore-start lint/suspicious/noExplicitAny: as above
type Without = <Data = any>(url: string, settings?: Settings) => Promise<Response<Data>>;
type With = <Data = any>(url: string, data?: unknown, settings?: Settings) => Promise<Response<Data>>;
// biome-ignore-end lint/suspicious/noExplicitAny: as above

/**
 * The one authenticated REST client, and the one place where requests get their token: an expired one is renewed before they leave, and
 * one that the server refuses once after. Callers pass absolute addresses.
 */
export const apiClient = {
  /** the line itself */
  send: sendRequest,
  get: ((url, settings) => request({ ...settings, method: 'GET', url })) as Without,
  delete: ((url, settings) => request({ ...settings, method: 'DELETE', url })) as Without,
  post: ((url, data, settings) => request({ ...settings, method: 'POST', url, data })) as With,
  put: ((url, data, settings) => request({ ...settings, method: 'PUT', url, data })) as With,
};
