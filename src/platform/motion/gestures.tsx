/** What a finger or a mouse does with something beyond pressing it. Browsers have as much of it as is used there. */
export { Gesture, GestureDetector, GestureHandlerRootView, type NativeGesture, PointerType } from 'react-native-gesture-handler';
