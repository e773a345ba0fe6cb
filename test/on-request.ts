import { apiClient } from '@/api/requests/api-client';
import type { Request } from '@/platform/network/send-request.types';

/** Hears every request as it leaves, until the returned function is called. */
export function onRequest(hear: (request: Request) => void) {
  const { send } = apiClient;
  apiClient.send = async (request) => {
    hear(request);
    return send(request);
  };
  return () => {
    apiClient.send = send;
  };
}
