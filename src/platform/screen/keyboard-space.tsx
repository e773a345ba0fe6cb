/** Makes room for the phone's keyboard and moves along with it. The height in `useKeyboardAnimation` is negative while it is open. */
export {
  KeyboardAvoidingView,
  KeyboardProvider,
  useReanimatedKeyboardAnimation as useKeyboardAnimation,
} from 'react-native-keyboard-controller';
