import type { NavigationAction, ParamListBase, Router, StackNavigationState } from '@react-navigation/native';
import { ROUTES } from './routes';

type StackRouter<Action extends NavigationAction> = Router<StackNavigationState<ParamListBase>, Action>;

/**
 * In a wide window people go on choosing in the home screen while something is open beside it. What they choose takes the place of what was
 * open; only a conversation stays beneath, to come back to. Elsewhere nobody can press what is covered, so nothing changes.
 */
export const openBeside = <Action extends NavigationAction>(router: StackRouter<Action>): Partial<StackRouter<Action>> => ({
  getStateForAction(state, action, options) {
    const [home, first] = state.routes;
    const isFromHome = action.type === 'NAVIGATE' && state.index > 0 && home?.state?.routes.some(({ key }) => key === action.source);
    if (!home || !first || !isFromHome) return router.getStateForAction(state, action, options);
    const routes = first.name === ROUTES.CONVERSATION ? [home, first] : [home];
    return router.getStateForAction({ ...state, index: routes.length - 1, routes }, action, options);
  },
  // Going from one tab to the other closes nothing.
  getStateForRouteFocus: (state, key) => (key === state.routes[0]?.key ? state : router.getStateForRouteFocus(state, key)),
});
