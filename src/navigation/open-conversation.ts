import { CommonActions, type NavigationState } from '@react-navigation/native';
import { useEffect, useRef } from 'react';
import { navigationRef } from './navigation-ref';
import type { RouteParams } from './route-params';
import { ROUTES } from './routes';

type Wanted = { name: keyof RouteParams; params?: RouteParams['conversation'] };

const conversationIn = (params?: object) => (params && 'conversationId' in params ? params.conversationId : undefined);

let wanted: Wanted | null = null;

/**
 * The one way to a conversation for everybody who isn't standing in its list: links, codes, notifications, shares, new conversations. It
 * shows right above the home screen, which stays as it was; whatever led there is gone from the stack. Before the signed-in screens are
 * there it waits for them, and a later wish takes the place of an earlier one.
 */
export function openConversation(conversationId: string, source?: string) {
  openWhenSignedIn({ name: ROUTES.CONVERSATION, params: { conversationId, ...(source && { source }) } });
}

/**
 * For a conversation that has yet to be made, which takes a while on a slow line: `ask` with the request, `open` with the answer. Whoever
 * has gone into another conversation meanwhile stays there, or the rest of what they are writing would go to the wrong people.
 */
export function useOpenMade() {
  const askedAt = useRef<string>(undefined);
  return {
    ask() {
      askedAt.current = navigationRef.getCurrentRoute()?.key;
    },
    open(conversationId: string, source?: string) {
      const shown = navigationRef.getCurrentRoute();
      if (shown?.key === askedAt.current || !conversationIn(shown?.params)) openConversation(conversationId, source);
    },
  };
}

/** A screen without parameters shows above whatever is there. */
export function openWhenSignedIn(route: Wanted) {
  wanted = route;
  openWanted();
}

function openWanted() {
  const router = wanted && navigationRef.current?.getRootState()?.routes.find(({ name }) => name === 'appRouter');
  // A state without a key isn't mounted yet.
  if (!wanted || !router?.state?.key) return;
  const route = wanted;
  wanted = null;
  const shown = navigationRef.getCurrentRoute();
  if (shown?.name === route.name && conversationIn(shown.params) === conversationIn(route.params)) return;
  const state = router.state as NavigationState;
  const { key, routes } = state;
  const home = routes[0]?.name === ROUTES.HOME ? routes[0] : { name: ROUTES.HOME };
  const below = route.params ? [home] : routes;
  // With the state's own key the browser's history follows; otherwise its back button would lead to what is gone.
  const next = { ...state, index: below.length, routes: [...below, route] };
  navigationRef.dispatch({ ...CommonActions.reset(next), target: key });
}

/** For the signed-in screens: opens what was asked for before they were there. */
export function useWantedConversation() {
  useEffect(() => {
    openWanted();
    return navigationRef.addListener('state', openWanted);
  }, []);
}
