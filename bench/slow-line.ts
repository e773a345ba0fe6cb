import { connect, createServer, type Socket } from 'node:net';

type Line = { bitsPerSecond: number; roundTripMs: number };

/**
 * A line between a browser and a server: all that comes shares its width, and a question takes its time there and back. Both may be changed
 * while it is used.
 */
export async function slowLine(port: number, line: Line) {
  let freeAt = 0;
  /** Both sides' bytes arrive in their order, half a round trip after they were sent. */
  const carry = (from: Socket, to: Socket, isDown: boolean) => {
    const underWay: Buffer[] = [];
    from.on('data', (bytes) => {
      const now = performance.now();
      const { bitsPerSecond, roundTripMs } = line;
      freeAt = isDown ? Math.max(now, freeAt) + (bytes.length * 8000) / bitsPerSecond : freeAt;
      const wait = roundTripMs / 2 + (isDown ? freeAt - now : 0);
      // The sender is told when the line is full.
      if (isDown && freeAt - now > 50) {
        from.pause();
        setTimeout(() => from.resume(), freeAt - now - 25);
      }
      // What left earlier arrives earlier, also when the line has become shorter meanwhile.
      underWay.push(bytes);
      setTimeout(() => to.write(underWay.shift() as Buffer), wait);
    });
    from.on('close', () => setTimeout(() => to.destroy(), line.roundTripMs + Math.max(0, freeAt - performance.now())));
    from.on('error', () => {});
  };
  const entrance = createServer((browser) => {
    const server = connect(port, '127.0.0.1');
    // A connection is made by a round trip of its own.
    browser.pause();
    setTimeout(() => browser.resume(), line.roundTripMs);
    carry(browser, server, false);
    carry(server, browser, true);
  });
  await new Promise<void>((done) => entrance.listen(0, '127.0.0.1', done));
  return { port: (entrance.address() as { port: number }).port, close: () => entrance.close() };
}
