const channel = new BroadcastChannel('mivra:windows');
channel.onmessage = () => location.replace('/');

/** All tabs share what is stored. When somebody signs in or out, none of the others may go on with the person from before. */
export const startOthersAnew = () => channel.postMessage('anew');
