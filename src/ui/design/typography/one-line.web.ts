import type { TextStyle } from 'react-native';

/**
 * A name in a right-to-left script starts where its row does, not at the opposite end. Only the sides cut a text off: accents on a capital,
 * and what stands below a Burmese letter, reach out of the line.
 */
export const ONE_LINE = { textAlign: 'left', overflowX: 'clip', overflowY: 'visible' } as TextStyle;
