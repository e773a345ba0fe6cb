import { startAnew } from './start-anew';

const channel = new BroadcastChannel('mivra:windows');
channel.onmessage = startAnew;

/** All tabs share what is stored. When somebody signs in or out, none of the others may go on with the person from before. */
export const startOthersAnew = () => channel.postMessage('anew');
