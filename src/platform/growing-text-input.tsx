import { TextInput } from 'react-native';
import type { GrowingTextInputProps } from './growing-text-input.types';

/** A field of several lines, as high as its text. */
export const GrowingTextInput = ({ onEnter, ...props }: GrowingTextInputProps) => <TextInput {...props} multiline />;
