import type { Ref } from 'react';
import type { TextInput, TextInputProps } from 'react-native';

/** Everything that shapes the text, and the most height it may take, is in `style`. */
export type GrowingTextInputProps = Omit<TextInputProps, 'multiline' | 'value' | 'onKeyPress'> & {
  value: string;
  /** The Enter key where people write on keys of their own; with Shift it makes a line. On a screen's keyboard it always does. */
  onEnter?: () => void;
  ref?: Ref<TextInput>;
};
