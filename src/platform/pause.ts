export { wait as pause } from './clock';
