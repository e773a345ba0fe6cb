import type { RefObject } from 'react';
import type { View } from 'react-native';

/** A phone has no arrow keys. */
export const useGroupKeys = (_group: RefObject<View | null>) => {};
export const tabStop = (_isStop: boolean): 0 | -1 | undefined => undefined;

export function useListKeys(_list: RefObject<View | null>) {}
