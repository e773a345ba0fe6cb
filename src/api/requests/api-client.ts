import axios, { AxiosError, type InternalAxiosRequestConfig } from 'axios';
import { log } from '@/platform/basics/log';
import { UNREACHABLE } from '../session/auth-requests';
import { endSession } from '../session/end-session';
import { useErrorDialog } from '../session/error-dialog';
import { readSession } from '../session/session';
import { ensureToken, renewRefusedToken } from '../session/token-refresh';

const HEADERS = {
  'Content-Type': 'application/json',
  Accept: 'application/json; charset=utf-8',
  'Cache-Control': 'no-cache, no-store, must-revalidate',
  Pragma: 'no-cache',
};
const SESSION_OVER = 'ERR_SESSION_OVER';

const { showErrorDialog } = useErrorDialog();

/**
 * The one authenticated REST client, and the one place where requests get their token: an expired one is renewed before they leave, and
 * one that the server refuses once after. Callers pass absolute addresses. Nothing else is tried again.
 */
export const apiClient = axios.create();

apiClient.interceptors.request.use(async (request) => {
  if (await readSession()) {
    const state = await ensureToken();
    if (state === 'refused') throw new AxiosError('Authentication failed. Please log in again.', SESSION_OVER, request);
    if (state === 'unreachable') throw new AxiosError(UNREACHABLE, AxiosError.ERR_NETWORK, request);
  }
  // Read anew each time, so that the request after a refresh carries the new token.
  const session = await readSession();
  if (session?.token) request.headers.set('Authorization', `Bearer ${session.token}`);
  else log.warn('A request goes out without a session.');
  request.headers.set(HEADERS);
  request.timeout ||= 5000;
  return request;
});

apiClient.interceptors.response.use(undefined, async (failure: AxiosError) => {
  const { code, config, response } = failure;
  if (code === SESSION_OVER) await tellEnd(config);
  if (response?.status !== 401 || !config) throw failure;
  const sent = String(config.headers.get('Authorization')).replace('Bearer ', '');
  const state = await renewRefusedToken(sent);
  const current = (await readSession())?.token;
  if (state === 'valid' && current && current !== sent) return apiClient.request(config);
  if (state === 'refused' || (state === 'valid' && response.data === 'Invalid token')) await tellEnd(config);
  throw failure;
});

async function tellEnd(config: InternalAxiosRequestConfig | undefined) {
  // Who takes a refusal for an answer, or has signed out meanwhile, needn't hear of it.
  if (config?.validateStatus?.(401) || !(await readSession())) return;
  showErrorDialog({
    message: 'Your session has ended. Please log back in to continue.',
    buttonText: 'Login',
    onButtonPress: () => void endSession('data'),
  });
}
