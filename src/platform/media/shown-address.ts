import type { UseShownAddress } from './shown-address.types';

export const useShownAddress: UseShownAddress = (address) => address;
