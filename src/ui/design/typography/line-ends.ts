/** For a sentence beside a sign, or under a card. */
export const EVEN = {} as const;

/** For sentences in the middle of something. */
export const CENTRED = { textAlign: 'center' } as const;

/** For texts that people write: each line runs as its own letters do. Phones do so by themselves. */
export const LINE_BY_LINE = {} as const;
