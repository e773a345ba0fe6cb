import { StyleSheet, Text, TextInput, type TextInputKeyPressEvent, type TextStyle, View } from 'react-native';
import type { GrowingTextInputProps } from './growing-text-input.types';

const keys = window.matchMedia('(pointer: fine)');

/** A browser's field doesn't grow by itself: it lies over the same text, unseen, and is as high as that. */
export function GrowingTextInput({ onEnter, value, style, ...props }: GrowingTextInputProps) {
  const onKeyPress = (event: TextInputKeyPressEvent) => {
    const { key, shiftKey, isComposing, keyCode } = event.nativeEvent as unknown as KeyboardEvent;
    // While somebody picks a character in an input method, Enter takes the one that is offered.
    if (!onEnter || key !== 'Enter' || shiftKey || isComposing || keyCode === 229 || !keys.matches) return;
    event.preventDefault();
    onEnter();
  };
  return (
    <View>
      {/* The last character keeps a line open that has nothing in it yet. */}
      <Text aria-hidden style={[style, styles.measure]}>{`${value}\u200b`}</Text>
      <TextInput {...props} multiline value={value} onKeyPress={onKeyPress} style={[style, styles.field]} />
    </View>
  );
}

const styles = StyleSheet.create({
  measure: { visibility: 'hidden', overflow: 'hidden' } as TextStyle,
  field: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
});
