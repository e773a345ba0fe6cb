import { Text, TextInput } from 'react-native';
import type { GrowingTextInputProps } from './growing-text-input.types';

/** A field of several lines, as high as its text. */
export const GrowingTextInput = ({ onEnter, onKey, pieces, value, ...props }: GrowingTextInputProps) =>
  pieces?.some(({ color }) => color) ? (
    <TextInput {...props} multiline>
      {pieces.map(({ text, color }, at) => (
        <Text key={at} style={color ? { color } : undefined}>
          {text}
        </Text>
      ))}
    </TextInput>
  ) : (
    <TextInput {...props} value={value} multiline />
  );
