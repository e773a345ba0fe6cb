/** Makes room for the phone's keyboard and moves along with it. */
export { KeyboardAvoidingView, KeyboardProvider, useReanimatedKeyboardAnimation } from 'react-native-keyboard-controller';
