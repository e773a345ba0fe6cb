import type { TextStyle } from 'react-native';

/** For a sentence beside a sign, or under a card: no last word stands alone. */
export const EVEN = { textWrap: 'pretty' } as TextStyle;

/** For sentences in the middle of something: their lines are about as long as one another. */
export const CENTRED = { textAlign: 'center', textWrap: 'balance' } as TextStyle;

/** For texts that people write: each line runs as its own letters do. */
export const LINE_BY_LINE = { unicodeBidi: 'plaintext' } as TextStyle;
