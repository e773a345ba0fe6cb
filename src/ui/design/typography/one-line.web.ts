import type { TextStyle } from 'react-native';

/**
 * A name in a right-to-left script starts where its row does, not at the opposite end. Only the sides cut a text off: accents on a capital,
 * and what stands below a Burmese letter, reach out of the line. What doesn't hide all that reaches out has to be told that it may shrink.
 */
export const ONE_LINE = { textAlign: 'left', overflowX: 'clip', overflowY: 'visible', minWidth: 0 } as TextStyle;
