import type { FlatListProps } from 'react-native';

/** Properties for a list inside another one, with which it scrolls. */
export const innerList: Pick<FlatListProps<never>, 'renderScrollComponent'> = {};
