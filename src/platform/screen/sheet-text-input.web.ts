// The sheet's own field fails in browsers as soon as it loses the focus, and no keyboard covers anything there.
export { TextInput as SheetTextInput } from 'react-native';
