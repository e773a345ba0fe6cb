/** A row that slides aside under the finger and uncovers what lies behind it, on either side. */
export { default as SwipeRow, type SwipeableMethods, SwipeDirection } from 'react-native-gesture-handler/ReanimatedSwipeable';
