import axios from 'axios';
import { log } from '@/platform/log';
import { useToken } from './auth-token';
import { useErrorDialog } from './error-dialog';
import { readSession } from './session';

const HEADERS = {
  'Content-Type': 'application/json',
  Accept: 'application/json; charset=utf-8',
  'Cache-Control': 'no-cache, no-store, must-revalidate',
  Pragma: 'no-cache',
};

const { showErrorDialog } = useErrorDialog();
const { removeToken } = useToken();

/** The one authenticated REST client. Callers pass absolute addresses; it neither retries nor refreshes. */
export const apiClient = axios.create();

apiClient.interceptors.request.use(async (request) => {
  // Read anew each time, so that the request after a refresh carries the new token.
  const session = await readSession();
  if (session?.token) request.headers.set('Authorization', `Bearer ${session.token}`);
  else log.warn('A request goes out without a session.');
  request.headers.set(HEADERS);
  request.timeout ||= 5000;
  return request;
});

apiClient.interceptors.response.use(undefined, (failure) => {
  if (failure?.response?.data === 'Invalid token')
    showErrorDialog({
      message: 'Your session has ended. Please log back in to continue.',
      buttonText: 'Login',
      onButtonPress: () => void removeToken(),
    });
  throw failure;
});
