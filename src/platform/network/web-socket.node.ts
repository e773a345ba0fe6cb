import { WebSocket } from 'ws';

// Node 20 has none of its own, and the channel client would silently fall back to long polling.
export const Transport = WebSocket as unknown as typeof globalThis.WebSocket;
