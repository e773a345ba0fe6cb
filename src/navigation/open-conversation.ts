import { CommonActions, type NavigationProp } from '@react-navigation/native';
import type { RouteParams } from './navigation-ref';
import { ROUTES } from './routes';

/** Shows a conversation right above the home screen, which stays as it was. Whatever led there is gone from the stack. */
export function openAboveHome(navigation: NavigationProp<RouteParams>, conversationId: string) {
  navigation.dispatch(({ routes: [base], ...state }) => {
    const home = base?.name === ROUTES.HOME ? base : { name: ROUTES.HOME };
    return CommonActions.reset({
      ...state,
      index: 1,
      routes: [home, { name: ROUTES.CONVERSATION, params: { conversationId } }],
    } as never);
  });
}
