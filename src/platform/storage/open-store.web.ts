/** A page's stores lie in the browser's own storage. */
export { createMMKV as openStore } from 'react-native-mmkv';
