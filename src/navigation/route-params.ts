import { type NavigatorScreenParams, type RouteProp, useRoute } from '@react-navigation/native';
import type { ROUTES } from './routes';
import type { tabsName } from './tabs-name';

type InConversation = { conversationId: string };

/** What the routes take that take anything. A browser's address shows only the ids among it; see linking.ts. */
type Taken = {
  [ROUTES.HOME]: NavigatorScreenParams<Record<(typeof tabsName)[keyof typeof tabsName], undefined>> | undefined;
  [ROUTES.CONVERSATION]: InConversation & {
    /** a message to bring into view */
    messageId?: string;
    /** where the reader comes from */
    source?: string;
  };
  [ROUTES.CONVERSATION_INFO_SCREEN]: InConversation;
  [ROUTES.CONVERSATION_EDIT_SCREEN]: InConversation;
  [ROUTES.GROUP_SETTINGS_PERMISSIONS_SCREEN]: InConversation;
  [ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN]: InConversation;
  /** `query`: what is looked for at once */
  [ROUTES.ADD_CONVERSATION_SCREEN]: { query?: string };
  /** `participants`: the user ids of those who are chosen at once */
  [ROUTES.ADD_GROUP_MEMBERS_SCREEN]: { participants?: string[] };
  /** Without a message, all pictures and videos of the conversation are meant. */
  [ROUTES.MEDIA_PREVIEW_SCREEN]: InConversation & { messageId?: string; mediaId?: string };
  /** a message, or one of its attachments */
  [ROUTES.FORWARD]: InConversation & { messageId: string; mediaId?: string };
  [ROUTES.THREAD]: InConversation & { threadId: string };
};

type Screens = {
  [Name in (typeof ROUTES)[keyof typeof ROUTES]]: Name extends keyof Taken
    ? Taken[Name] | (Record<string, never> extends Taken[Name] ? undefined : never)
    : undefined;
};

/** The parameters of each route. */
export type RouteParams = Screens & { appRouter: NavigatorScreenParams<Screens> | undefined; loginRouter: undefined };

declare global {
  namespace ReactNavigation {
    interface RootParamList extends RouteParams {}
  }
}

/** What the screen was opened with. Whoever types an address by hand may leave out any of it. */
export const useRouteParams = <Name extends keyof Taken>(): Partial<Taken[Name]> => useRoute<RouteProp<Taken, Name>>().params ?? {};
