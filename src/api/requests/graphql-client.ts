import { settings } from '@/platform/basics/settings';
import { singleFlight } from '@/platform/basics/single-flight';
import { alerts } from '@/platform/system/alerts';
import { hasSignedOut, useToken } from '../session/auth-token';
import { readSession } from '../session/session';
import { renewRefusedToken } from '../session/token-refresh';
import { apiClient, SessionOver } from './api-client';

type GraphQLFault = { message: string; extensions?: { code?: string } };
type Refusal = { status: number; statusText: string; errors?: GraphQLFault[] };
type Answer = { data?: unknown; errors?: unknown };

/** The service has answered, and not with what was asked for. */
export class GraphQLFailure extends Error {
  constructor(readonly response: Refusal) {
    super(response.errors?.[0]?.message ?? `Request failed (${response.status})`);
  }
}

const SESSION_IS_OVER = 'E0001';
const TOKEN_IS_OLD = 'E0002';
const READING_MS = 2000;

const { removeToken } = useToken();

const requireLogin = singleFlight(async ({ status, statusText }: Pick<Refusal, 'status' | 'statusText'>) => {
  // Of several refused requests only the first shows the dialog.
  if (hasSignedOut() || !(await readSession())) return;
  alerts.show('ERROR! Login Required.', `ERRCODE: ${status} ${statusText}`);
  await removeToken();
});

/** Leaves time to read why, and ends no session but the one that was refused. */
async function endSoon() {
  const refused = (await readSession())?.refreshToken;
  setTimeout(async () => {
    if (refused && !hasSignedOut() && (await readSession())?.refreshToken === refused) await removeToken();
  }, READING_MS);
}

/** Only the server's final no ends a session: an old token is renewed, and without a connection nothing is known. */
async function responseMiddleware(refusal: Refusal, token: string) {
  if (refusal.status === 401 || refusal.status === 403) {
    if ((await renewRefusedToken(token)) === 'refused') await requireLogin(refusal);
    return;
  }
  const coded = (refusal.errors ?? []).flatMap(({ message, extensions }) => (extensions?.code ? { message, code: extensions.code } : []));
  for (const { code, message } of coded) if (code !== TOKEN_IS_OLD) alerts.show('ERROR', `ERRCODE: ${code} ${message}`);
  const has = (wanted: string) => coded.some(({ code }) => code === wanted);
  if (has(SESSION_IS_OVER) || (has(TOKEN_IS_OLD) && (await renewRefusedToken(token)) === 'refused')) await endSoon();
}

export type GraphQLClient = {
  /** Gives the answer's data. Nothing is asked twice. */
  request<Data>(document: string, variables?: object, headers?: Record<string, string>): Promise<Data>;
};

const createGraphQLClient = (): GraphQLClient => ({
  async request<Data>(document: string, variables: object = {}, headers?: Record<string, string>) {
    const sending = apiClient.post<Answer | string>(
      settings.graphqlUrl,
      { query: document, variables },
      { headers, validateStatus: () => true },
    );
    const { status, statusText, data, request } = await sending.catch(async (failure) => {
      if (failure instanceof SessionOver) await requireLogin({ status: 401, statusText: 'Unauthorized' });
      throw failure;
    });
    const answer = typeof data === 'object' && data ? data : {};
    const errors = Array.isArray(answer.errors) && answer.errors.length ? (answer.errors as GraphQLFault[]) : undefined;
    if (status < 300 && !errors && answer.data) return answer.data as Data;
    const refusal = { status, statusText, errors };
    await responseMiddleware(refusal, String(request.headers.Authorization).replace('Bearer ', ''));
    throw new GraphQLFailure(refusal);
  },
});

/** for the notification service */
export const graphqlNotificationClient = createGraphQLClient();
/** @public */
export const graphQLClient = createGraphQLClient();
