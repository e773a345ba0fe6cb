import type { TextStyle } from 'react-native';

/** For sentences in the middle of something: their lines are about as long as one another, so no last word stands alone. */
export const CENTRED = { textAlign: 'center', textWrap: 'balance' } as TextStyle;
