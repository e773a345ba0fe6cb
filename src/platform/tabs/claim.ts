import { claims } from './claims';

/** On a phone the app is open once. */
export const claim = claims();
