/** A name in a right-to-left script starts where its row does, not at the opposite end. */
export const ONE_LINE = { textAlign: 'left' } as const;
