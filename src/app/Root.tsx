export { App as Root } from './App';
export { listenEarly } from './early';
