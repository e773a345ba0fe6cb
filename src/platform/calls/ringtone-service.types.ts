/** One of the two plays at a time: a new one ends the other. A stop leaves the other alone. */
export type Ringtones = {
  playOutgoingRingtone(): void;
  playIncomingRingtone(): void;
  stopOutgoingRingtone(): void;
  stopIncomingRingtone(): void;
};
