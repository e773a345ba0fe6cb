import { StyleSheet, Text, TextInput, type TextInputKeyPressEvent, type TextStyle, View } from 'react-native';
import type { GrowingTextInputProps } from './growing-text-input.types';

const keys = window.matchMedia('(pointer: fine)');

/**
 * A browser's field neither grows by itself nor shortens a placeholder that is too long. So it lies over a text that does both: the same
 * words, unseen, or the placeholder.
 */
export function GrowingTextInput({ onEnter, value, placeholder, placeholderTextColor, style, ...props }: GrowingTextInputProps) {
  const onKeyPress = (event: TextInputKeyPressEvent) => {
    const { key, shiftKey, isComposing, keyCode } = event.nativeEvent as unknown as KeyboardEvent;
    // While somebody picks a character in an input method, Enter takes the one that is offered.
    if (!onEnter || key !== 'Enter' || shiftKey || isComposing || keyCode === 229 || !keys.matches) return;
    event.preventDefault();
    onEnter();
  };
  return (
    <View>
      {value ? (
        // The last character keeps a line open that has nothing in it yet.
        <Text aria-hidden style={[style, styles.words]}>{`${value}\u200b`}</Text>
      ) : (
        <Text aria-hidden numberOfLines={1} style={[style, { color: placeholderTextColor }]}>
          {placeholder || ' '}
        </Text>
      )}
      <TextInput
        {...props}
        multiline
        value={value}
        placeholder={placeholder}
        placeholderTextColor="transparent"
        onKeyPress={onKeyPress}
        style={[style, styles.field]}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  words: { visibility: 'hidden', overflow: 'hidden' } as TextStyle,
  field: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
});
