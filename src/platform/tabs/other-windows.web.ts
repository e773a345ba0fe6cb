import { startAnew } from '../app/start-anew';
import { clearingSteps } from '../basics/clearing-steps';

type Change = 'signed in' | 'signed out';

const channel = new BroadcastChannel('mivra:windows');
let isSignInShown = false;

channel.onmessage = ({ data }: MessageEvent<Change>) => {
  // No reload while the sign-in screen is shown: somebody may be typing their password.
  if (data === 'signed out' && isSignInShown) return;
  // A page keeps what it shows when it goes, and what it shows may be somebody's who has just signed out.
  void clearingSteps.get('chat store')?.();
  startAnew();
};

/** All tabs share what is stored. When somebody signs in or out, none of the others may go on with the person from before. */
export const startOthersAnew = (change: Change) => channel.postMessage(change);

/** Whether this window shows nobody's chats, and so can stay as it is when a session ends. */
export const showsSignIn = (isShown: boolean) => {
  isSignInShown = isShown;
};
