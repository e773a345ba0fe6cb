export { wait as pause } from '../basics/clock';
