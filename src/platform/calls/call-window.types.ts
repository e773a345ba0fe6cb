/** The app may be open in several tabs: a call takes place in one. */
export type CallWindow = { take(): void; leave(): void; isTaken(): Promise<boolean> };
