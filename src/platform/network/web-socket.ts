/** The transport of the channel socket. */
export const Transport = globalThis.WebSocket;
