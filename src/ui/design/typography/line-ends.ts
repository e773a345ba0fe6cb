/** For a sentence beside a sign, or under a card. */
export const EVEN = {} as const;

/** For sentences in the middle of something. */
export const CENTRED = { textAlign: 'center' } as const;
