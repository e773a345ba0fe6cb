import type { NavigationAction, ParamListBase, Router, StackNavigationState } from '@react-navigation/native';
import { ROUTES } from './routes';

type StackRouter<Action extends NavigationAction> = Router<StackNavigationState<ParamListBase>, Action>;

const nameIn = ({ payload }: NavigationAction) => payload && 'name' in payload && payload.name;

/**
 * In a wide window people go on choosing in the home screen while something is open beside it. What they choose takes the place of what was
 * open; only a conversation stays beneath, to come back to. Elsewhere nobody can press what is covered, so nothing changes.
 */
export const openBeside = <Action extends NavigationAction>(router: StackRouter<Action>): Partial<StackRouter<Action>> => ({
  getStateForAction(state, action, options) {
    const [home, first, ...others] = state.routes;
    // The tabs within the home screen have keys of their own, which aren't always known here.
    const isFromHome = action.type === 'NAVIGATE' && action.source && ![first, ...others].some((route) => route?.key === action.source);
    if (!home || !first || !isFromHome) return router.getStateForAction(state, action, options);
    const isReplaced = first.name !== ROUTES.CONVERSATION || nameIn(action) === ROUTES.CONVERSATION;
    const routes = isReplaced ? [home] : [home, first];
    return router.getStateForAction({ ...state, index: routes.length - 1, routes }, action, options);
  },
  // Going from one tab to the other closes nothing.
  getStateForRouteFocus: (state, key) => (key === state.routes[0]?.key ? state : router.getStateForRouteFocus(state, key)),
});
