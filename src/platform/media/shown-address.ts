import type { UseShownAddress } from './shown-address.types';

/** Phones read pictures no larger than they show them. */
export const useShownAddress: UseShownAddress = (address) => address;
