import { CommonActions, type NavigationState } from '@react-navigation/native';
import { useEffect } from 'react';
import { navigationRef } from './navigation-ref';
import { ROUTES } from './routes';

type Wanted = { conversationId: string; source?: string };

let wanted: Wanted | null = null;

/**
 * The one way to a conversation for everybody who isn't standing in its list: links, codes, notifications, shares, new conversations. It
 * shows right above the home screen, which stays as it was; whatever led there is gone from the stack. Before the signed-in screens are
 * there it waits for them, and a later wish takes the place of an earlier one.
 */
export function openConversation(conversationId: string, source?: string) {
  wanted = { conversationId, source };
  openWanted();
}

function openWanted() {
  const router = wanted && navigationRef.current?.getRootState()?.routes.find(({ name }) => name === 'appRouter');
  // Without a key its screens aren't standing yet.
  if (!wanted || !router?.state?.key) return;
  const { conversationId, source } = wanted;
  wanted = null;
  const shown = navigationRef.getCurrentRoute();
  if (shown?.name === ROUTES.CONVERSATION && shown.params?.conversationId === conversationId) return;
  const [base] = (router.state as NavigationState).routes;
  const home = base?.name === ROUTES.HOME ? base : { name: ROUTES.HOME };
  const conversation = { name: ROUTES.CONVERSATION, params: { conversationId, ...(source && { source }) } };
  navigationRef.dispatch({ ...CommonActions.reset({ index: 1, routes: [home, conversation] } as never), target: router.state.key });
}

/** For the signed-in screens: opens what was asked for before they were there. */
export function useWantedConversation() {
  useEffect(() => {
    openWanted();
    return navigationRef.addListener('state', openWanted);
  }, []);
}
