import { isTokenRefreshing, renewRefusedToken } from '@/api/session/token-refresh';
import { getChannelErrorCode, getChannelErrorMessage, TOKEN_CODES } from './acknowledgement';
import { SendFailure, serviceNotice } from './send-failure';

const NOTICES: Record<string, string> = {
  INVALID_PAYLOAD: 'Invalid message format. Please try again.',
  BROADCAST_FAILED: 'Failed to send message. Please check your connection.',
  PERSISTENCE_FAILED: 'Message sent but may not be saved. Please refresh to verify.',
  INTERNAL_ERROR: 'Server error. Please try again later.',
  SYNC_NOT_ENABLED: 'Cannot send message to this conversation. Sync is not enabled.',
  ENCRYPTION_REQUIRED: 'Conversation is encrypted. Please retry sending.',
};

/** What the server has against a message. */
export function readRefusal(response: unknown) {
  const code = getChannelErrorCode(response) ?? '';
  const failure = new SendFailure(getChannelErrorMessage(response) ?? 'Failed to send message');
  return { code, failure, notice: NOTICES[code] };
}

/** What the log says when the server didn't answer. */
export const noticeOfSilence = () =>
  isTokenRefreshing() ? 'Authentication in progress, message will be retried...' : 'Message sending timed out. Please try again.';

/** Whether it was the token that was refused, and not what was sent: a new one is fetched. */
export function renewsToken(response: unknown): boolean {
  const code = getChannelErrorCode(response) ?? '';
  if (!TOKEN_CODES.includes(code.toUpperCase()) && !isTokenRefreshing()) return false;
  serviceNotice('Authentication expired, refreshing...');
  void renewRefusedToken().then((state) => state === 'refused' && serviceNotice('Authentication failed. Please login again.'));
  return true;
}
