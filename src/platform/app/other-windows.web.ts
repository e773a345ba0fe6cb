import { clearingSteps } from '../basics/personal-data';
import { startAnew } from './start-anew';

const channel = new BroadcastChannel('mivra:windows');
channel.onmessage = () => {
  // A page keeps what it shows when it goes, and what it shows may be somebody's who has just signed out.
  void clearingSteps.get('chat store')?.();
  startAnew();
};

/** All tabs share what is stored. When somebody signs in or out, none of the others may go on with the person from before. */
export const startOthersAnew = () => channel.postMessage('anew');
