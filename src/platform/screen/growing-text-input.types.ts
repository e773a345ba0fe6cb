import type { Ref } from 'react';
import type { ColorValue, TextInput, TextInputProps } from 'react-native';

/** Everything that shapes the text, and the most height it may take, is in `style`. */
export type GrowingTextInputProps = Omit<TextInputProps, 'multiline' | 'value' | 'onKeyPress'> & {
  value: string;
  /** the value in stretches, some of them in a colour of their own */
  pieces?: { text: string; color?: ColorValue }[];
  /** The Enter key where people write on keys of their own; with Shift it makes a line. On a screen's keyboard it always does. */
  onEnter?: () => void;
  /** A key that may mean something else just now; true when it did. */
  onKey?: (key: string) => boolean;
  ref?: Ref<TextInput>;
};
