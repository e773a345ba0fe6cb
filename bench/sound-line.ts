/*
 * Leads a call's UDP packets through sockets of this process, so that a test can cut the sound.
 * Pages get a changed setRemoteDescription, which has the server's ports in the description
 * replaced by local ones that pass packets on in both directions. It has to be called before the
 * pages load, since an init script doesn't reach a document already there.
 */
import { createSocket, type Socket } from 'node:dgram';
import type { BrowserContext } from 'playwright';

/** The browser's own `setOffline` lets a call's sound pass. Here it takes a way of its own, which can be cut. */
export async function soundLine(context: BrowserContext) {
  let isCut = false;
  const sockets: Socket[] = [];
  const open = () => {
    const socket = createSocket('udp4');
    sockets.push(socket);
    return socket;
  };
  // Holds promises, not ports, so descriptions handled at the same time share one entrance.
  const entrances = new Map<string, Promise<number>>();

  /** A port of this machine that leads to the server's. */
  const entranceTo = (host: string, port: number) =>
    new Promise<number>((done) => {
      const entrance = open();
      // One outgoing socket per sender, so that an answer finds its way back to the right one.
      const ways = new Map<string, Socket>();
      entrance.on('message', (packet, { address, port: from }) => {
        // Packets are dropped while the line is cut, not kept for later.
        if (isCut) return;
        const key = `${address} ${from}`;
        let way = ways.get(key);
        if (!way) {
          way = open().on('message', (answer) => !isCut && entrance.send(answer, from, address));
          ways.set(key, way);
        }
        way.send(packet, port, host);
      });
      entrance.bind(0, () => done(entrance.address().port));
    });

  await context.exposeFunction('throughSoundLine', async (sdp: string) => {
    const lines: string[] = [];
    for (const line of sdp.split('\r\n')) {
      const [, before, host, port, after] = /^(a=candidate:\S+ 1 udp \d+) ([\d.]+) (\d+)( typ host.*)$/.exec(line) ?? [];
      if (!host) {
        // Candidates that don't fit the pattern are left out, or the sound could go round the
        // line; all other lines stay.
        if (!line.startsWith('a=candidate:')) lines.push(line);
        continue;
      }
      const entrance = entrances.get(`${host} ${port}`) ?? entranceTo(host, Number(port));
      entrances.set(`${host} ${port}`, entrance);
      // Only the port changes, so the host has to be an address of this machine.
      lines.push(`${before} ${host} ${await entrance}${after}`);
    }
    return lines.join('\r\n');
  });
  await context.addInitScript(`
    const set = RTCPeerConnection.prototype.setRemoteDescription;
    RTCPeerConnection.prototype.setRemoteDescription = async function ({ type, sdp }) {
      return set.call(this, { type, sdp: await throughSoundLine(sdp) });
    };
  `);
  return {
    cut: (is: boolean) => {
      isCut = is;
    },
    close: () => {
      for (const socket of sockets) socket.close();
    },
  };
}
