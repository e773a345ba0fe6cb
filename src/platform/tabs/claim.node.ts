/*
 * Holds one set of claims in memory for all its importers.
 */
import { claims } from './claims';

export const claim = claims();
