export type Ringtone = 'outgoing' | 'incoming';

export type Ringtones = {
  /** One at a time: a new one ends the former. */
  play(ringtone: Ringtone): void;
  stop(): void;
};
