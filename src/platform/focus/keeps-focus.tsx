/** A box in which a press beside the text field leaves it the focus, and with it the keyboard. Phones do that by themselves. */
export { View as KeepsFocus } from 'react-native';
