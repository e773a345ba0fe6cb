/** Phones mark no words in a list. */
export const useMarking = () => {};

/** The words that are marked, if any of them stand in this element. */
export const markedIn = (_id: string) => '';
