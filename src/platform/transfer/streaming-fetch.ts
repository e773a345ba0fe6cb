/** React Native's own fetch hands over an answer only as a whole. */
export { fetch as streamingFetch } from 'expo/fetch';
