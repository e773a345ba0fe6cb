import { createNavigationContainerRef } from '@react-navigation/native';

/** The parameters of each route. Only ids may enter a browser's address; see linking.ts. */
export type RouteParams = Record<string, Record<string, unknown> | undefined>;

/** For services outside screens. Not ready until the root's navigation container is. */
export const navigationRef = createNavigationContainerRef<RouteParams>();
