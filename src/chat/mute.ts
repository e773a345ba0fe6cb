import { clock } from '@/platform/basics/clock';

const MINUTE = 60_000;

/**
 * How long a conversation can be muted for, in milliseconds. The mute itself is kept in the person's own row of `conversation_participants`:
 * `setMute` of the conversation repository writes it.
 */
export const MUTE_LENGTHS = {
  '15min': 15 * MINUTE,
  '1hour': 60 * MINUTE,
  '3hours': 180 * MINUTE,
  '8hours': 480 * MINUTE,
  '24hours': 1440 * MINUTE,
} as const;

export type MuteDuration = keyof typeof MUTE_LENGTHS | 'until_manual';
export type MuteOption = { id: string; label: string; value: MuteDuration | null };

export const muteOptions: MuteOption[] = [
  { id: 'unmute', label: 'Unmute', value: null },
  { id: '15min', label: 'For 15 Minutes', value: '15min' },
  { id: '1hour', label: 'For 1 Hour', value: '1hour' },
  { id: '3hours', label: 'For 3 Hours', value: '3hours' },
  { id: '8hours', label: 'For 8 Hours', value: '8hours' },
  { id: '24hours', label: 'For 24 Hours', value: '24hours' },
  { id: 'until_manual', label: 'Until I switch it back on', value: 'until_manual' },
];

/** The time until which a mute holds; none: until it is ended by hand. */
export function muteEnd(duration: string | null | undefined): string | null {
  const length = Object.hasOwn(MUTE_LENGTHS, duration ?? '') && MUTE_LENGTHS[duration as keyof typeof MUTE_LENGTHS];
  return length ? new Date(clock.shared() + length).toISOString() : null;
}

type Muted = { isMuted?: boolean | null; mutedUntil?: string | null } | null | undefined;

/** Whether a mute holds now. One that has run out holds no longer, though its row may say so for a moment. */
export const isMutedNow = (place: Muted) =>
  Boolean(place?.isMuted) && !(place?.mutedUntil && Date.parse(place.mutedUntil) <= clock.shared());

const BANDS: [upTo: number, option: MuteDuration][] = [
  [20, '15min'],
  [70, '1hour'],
  [240, '3hours'],
  [600, '8hours'],
  [1500, '24hours'],
];

/** The option that covers what is left of the mute. */
export function getCurrentMuteOption(place: Muted): MuteDuration | null {
  if (!place || !isMutedNow(place)) return null;
  const minutes = Math.round((Date.parse(place.mutedUntil ?? '') - clock.shared()) / MINUTE);
  return BANDS.find(([upTo]) => minutes <= upTo)?.[1] ?? 'until_manual';
}
