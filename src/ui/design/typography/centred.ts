/** For sentences in the middle of something. */
export const CENTRED = { textAlign: 'center' } as const;
