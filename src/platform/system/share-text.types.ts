/** Hands a text to whatever the person chooses. Where nothing can be chosen it is copied, which they must be told. */
export type ShareText = (text: string) => Promise<'offered' | 'copied'>;
