import type { WebSocket } from 'ws';

const PING_MS = 3000;
const MISSED_PINGS = 2;

/** A connection that left several pings without an answer is gone, even if nobody said so. */
export function endWhenSilent(socket: WebSocket) {
  let missed = 0;
  const heard = () => {
    missed = 0;
  };
  const pings = setInterval(() => {
    if (missed++ >= MISSED_PINGS) socket.terminate();
    else socket.ping();
  }, PING_MS);
  socket.on('pong', heard);
  socket.on('message', heard);
  socket.on('close', () => clearInterval(pings));
}
