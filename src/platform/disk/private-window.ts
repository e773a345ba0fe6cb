/** What a person reads when a private window refuses a file. */
export const KEEPS_SMALL_FILES = 'A private window keeps only small files. Open Mivra in a normal window for this one.';
