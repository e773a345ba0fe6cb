import {
  getPathFromState,
  getStateFromPath,
  type LinkingOptions,
  type NavigationAction,
  type NavigationState,
  type PartialState,
} from '@react-navigation/native';
import { ensureValidTokenForNavigation } from '@/api/session/token-refresh';
import { isId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { linkEvents } from '@/platform/system/links';
import { followLink } from './follow-link';
import { navigationRef } from './navigation-ref';
import type { RouteParams } from './route-params';
import { ROUTES } from './routes';
import { tabsName } from './tabs-name';

type State = NavigationState | PartialState<NavigationState>;

/** The only parameters that a browser's address shows: ids. Tokens, keys and messages never enter it. */
const ADDRESS_IDS = ['conversationId', 'threadId'];
const NAMES_MESSAGE: string[] = [ROUTES.MEDIA_PREVIEW_SCREEN, ROUTES.FORWARD];
const idsOf = (route: string) => (NAMES_MESSAGE.includes(route) ? [...ADDRESS_IDS, 'messageId', 'mediaId'] : ADDRESS_IDS);

function keepIds<Whole extends State>(state: Whole): Whole {
  const routes = state.routes.map((route) => ({
    ...route,
    path: undefined,
    params: route.params && Object.fromEntries(Object.entries(route.params).filter(([name]) => idsOf(route.name).includes(name))),
    state: route.state && keepIds(route.state as State),
  }));
  return { ...state, routes } as Whole;
}

const idsIn = (state?: State): unknown[] =>
  state?.routes.flatMap((route) => {
    const params = (route.params ?? {}) as Record<string, unknown>;
    return [...ADDRESS_IDS.flatMap((name) => (name in params ? [params[name]] : [])), ...idsIn(route.state as State | undefined)];
  }) ?? [];

/** A screen without an address of its own stands under its name, so that whoever loads the page anew finds it again. */
const NAMED = Object.fromEntries(Object.values(ROUTES).flatMap((name) => (name.endsWith('Screen') ? [[name, name]] : [])));

/** Which screens lead to which others. Back arrows lead there also when the page was loaded anew, as phones do with one put aside. */
const LEADS_TO: Record<string, string[]> = {
  [ROUTES.CONVERSATION]: [ROUTES.CONVERSATION_INFO_SCREEN, ROUTES.MEDIA_PREVIEW_SCREEN, ROUTES.FORWARD],
  [ROUTES.CONVERSATION_INFO_SCREEN]: [
    ROUTES.CONVERSATION_EDIT_SCREEN,
    ROUTES.GROUP_SETTINGS_PERMISSIONS_SCREEN,
    ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN,
  ],
  [ROUTES.ADD_CONVERSATION_SCREEN]: [ROUTES.INVITE_CONTACTS_SCREEN, ROUTES.ADD_GROUP_MEMBERS_SCREEN],
  [ROUTES.ADD_GROUP_MEMBERS_SCREEN]: [ROUTES.MANAGE_GROUP_SETTINGS_SCREEN],
  [ROUTES.MANAGE_GROUP_SETTINGS_SCREEN]: [ROUTES.GROUP_PERMISSIONS_SCREEN],
  [ROUTES.SETTINGS_SCREEN]: [
    ROUTES.ACCOUNT_SETTINGS_SCREEN,
    ROUTES.PRIVACY_SETTINGS_SCREEN,
    ROUTES.DATA_SETTINGS_SCREEN,
    ROUTES.DEVICE_SYNC_SCREEN,
  ],
  [ROUTES.PRIVACY_SETTINGS_SCREEN]: [
    ROUTES.PHONE_SETTINGS_SCREEN,
    ROUTES.LAST_SEEN_SCREEN,
    ROUTES.PROFILE_PICTURE_SETTINGS_SCREEN,
    ROUTES.BIO_SETTINGS_SCREEN,
    ROUTES.BIRTHDAY_SETTINGS_SCREEN,
    ROUTES.CALL_SETTINGS_SCREEN,
    ROUTES.VOICE_MESSAGES_SCREEN,
    ROUTES.MESSAGES_SCREEN,
    ROUTES.INVITES_SCREEN,
    ROUTES.DELETE_MESSAGE_TIMER_SCREEN,
  ],
  [ROUTES.DATA_SETTINGS_SCREEN]: [ROUTES.STORAGE_DATA_SCREEN],
  [ROUTES.EDIT_PROFILE_SCREEN]: [ROUTES.EDIT_BIRTHDAY_SCREEN, ROUTES.PROFILE_BANNER_SCREEN],
};
const BENEATH = Object.fromEntries(Object.entries(LEADS_TO).flatMap(([name, others]) => others.map((other) => [other, name])));

function layBeneath({ routes: found }: PartialState<NavigationState>): PartialState<NavigationState> {
  const routes = found.flatMap((route) => {
    const stack = [route.state ? { ...route, state: layBeneath(route.state) } : route];
    for (let name = BENEATH[route.name]; name; name = BENEATH[name]) stack.unshift({ name, params: route.params });
    // A link may name none.
    const isWhole = ({ name, params }: (typeof stack)[number]) =>
      name !== ROUTES.CONVERSATION || idsIn({ routes: [{ name, params }] }).length;
    return stack.filter(isWhole);
  });
  return { index: routes.length - 1, routes };
}

/** The first of the screens that stand, as it is. */
function firstScreen() {
  const base = navigationRef.current?.getRootState()?.routes[0];
  return base && ({ routes: [{ ...base, state: { routes: (base.state?.routes ?? []).slice(0, 1) } }] } as PartialState<NavigationState>);
}

/**
 * The browser's buttons also lead to where somebody signed in or out. Those screens are gone, and the first of those that stand takes their
 * place: otherwise a chat would stay open whose reader went back.
 */
function standIn(path: string, state?: PartialState<NavigationState>) {
  const standing = navigationRef.current?.getRootState()?.routeNames;
  const names = /^\/?login\b/.test(path) ? ['loginRouter'] : state?.routes.map(({ name }) => name);
  return standing && names?.some((name) => !standing.includes(name)) ? firstScreen() : undefined;
}

/** The same for what the navigator itself remembers of them. */
export function leadToStanding({ type }: NavigationAction) {
  const state = type === 'RESET' && firstScreen();
  if (state) navigationRef.resetRoot(state);
  else log.warn('[Navigation] Nothing leads there:', type);
}

/** While the app runs, a thread opens above what is shown. A link that starts the app leads to its conversation. */
const isThreadLink = (url: string) => /^mivra:\/\/\/?conversations\/[^/?#]+\/thread\//i.test(url);

export const linking: LinkingOptions<RouteParams> = {
  prefixes: ['mivra://'],
  config: {
    screens: {
      appRouter: {
        initialRouteName: ROUTES.HOME,
        screens: {
          ...NAMED,
          [ROUTES.HOME]: { path: 'home', screens: { [tabsName.chats]: '', [tabsName.profile]: 'you' } },
          [ROUTES.MEDIA_PREVIEW_SCREEN]: 'media-preview',
          [ROUTES.FORWARD]: 'forward',
          [ROUTES.SHARE_TARGET]: 'share',
          [ROUTES.CONVERSATION]: 'conversations/:conversationId',
          [ROUTES.CONVERSATION_INFO_SCREEN]: 'conversation-info',
          [ROUTES.ADD_CONVERSATION_SCREEN]: 'add-conversation',
          [ROUTES.ADD_GROUP_MEMBERS_SCREEN]: 'add-group-members',
          [ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN]: 'add-conversation-members',
          [ROUTES.MANAGE_GROUP_SETTINGS_SCREEN]: 'manage-group-settings',
          [ROUTES.STORAGE_DATA_SCREEN]: 'storage-data',
          [ROUTES.STATUS_SCREEN]: 'status',
          [ROUTES.ACCOUNT_SCREEN]: 'account',
          [ROUTES.MY_QR_CODE_SCREEN]: 'my-qr-code',
        },
      },
      loginRouter: 'login',
      [ROUTES.THREAD]: 'conversations/:conversationId/thread/:threadId',
    },
  },
  getPathFromState: (state, options) => getPathFromState(keepIds(state as State) as never, options),
  // Anybody can write a link: one with an id that is none leads nowhere.
  getStateFromPath: (path, options) => {
    const state = getStateFromPath(path, options);
    const known = state && idsIn(state).every(isId) ? layBeneath(state) : undefined;
    return standIn(path, known) ?? known;
  },
  // The link that opened the app never opens a screen by itself: the token comes first.
  getInitialURL: () => null,
  subscribe: (listener) =>
    linkEvents.on(async (url) => {
      if (!isThreadLink(url) && followLink(url)) return;
      try {
        if (!(await ensureValidTokenForNavigation())) log.error('[App] Failed to validate token for runtime URL event');
      } catch (failure) {
        log.error('[App] Token validation failed for runtime URL event:', failure);
      }
      listener(url);
    }),
};
