import { reloadAppAsync } from 'expo';

/** Starts the app again, at its first screen. */
export const startAnew = () => void reloadAppAsync();
