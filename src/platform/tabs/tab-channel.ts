import type { JoinTabs } from './tab-channel.types';

/** On a phone the app is open once. */
export const joinTabs: JoinTabs = () => ({ tell() {}, close() {} });
