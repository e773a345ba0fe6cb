import type { ScrollView } from 'react-native';
import type { ListScroller, ScrolledList } from './list-scroller.types';

export type { ListScroller } from './list-scroller.types';

/** Phones tell the list of every movement and size. */
export const listScroller = (view: unknown, { height, offset }: ScrolledList): ListScroller => ({
  height,
  offset,
  scrollTo: (y, animated = false) => (view as ScrollView).scrollTo({ y, animated }),
  keepsRows: true,
});
