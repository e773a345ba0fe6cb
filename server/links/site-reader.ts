import { type LookupAddress, lookup } from 'node:dns';
import { type IncomingMessage, request as requestPlain } from 'node:http';
import { request as requestSecure } from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { badRequest, forbidden, Refusal } from '../rest/refusal';

const TIME_MS = 5000;
const MOST_BYTES = 512 * 1024;
const MOST_REDIRECTS = 5;
const AT_ONCE = 3;

/** The networks that aren't the internet. */
const inner = new BlockList();
for (const [network, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const)
  inner.addSubnet(network, bits, 'ipv4');
const outer = new BlockList();
outer.addSubnet('2000::', 3, 'ipv6');
// These carry an address of the older kind in them.
for (const [network, bits] of [
  ['2001::', 32],
  ['2001:db8::', 32],
  ['2002::', 16],
] as const)
  inner.addSubnet(network, bits, 'ipv6');

const isOutside = (address: string) =>
  isIP(address) === 4 ? !inner.check(address, 'ipv4') : outer.check(address, 'ipv6') && !inner.check(address, 'ipv6');

/** Looks at the very address that is then connected to, so that a name can't lead elsewhere in between. */
const lookupOutside: LookupFunction = (name, options, answer) =>
  lookup(name, { ...options, all: true }, (failure, found: LookupAddress[] = []) => {
    const [first] = found;
    if (failure || !first) return answer(failure ?? new Error('Nobody knows this name.'), []);
    if (!found.every(({ address }) => isOutside(address))) return answer(forbidden('This address leads into a private network.'), []);
    if (options.all) answer(null, found);
    else answer(null, first.address, first.family);
  });

/** Ports of this machine that stand in for websites, by name: for those who hold the server in their own process. */
export type Sites = Record<string, number>;

/** Reads other websites for clients that can't: a browser lets no page do it. */
export class SiteReader {
  private readonly reading = new Map<string, number>();

  constructor(private readonly sites: Sites = {}) {}

  async read(userId: string, address: string, userAgent: string) {
    const count = this.reading.get(userId) ?? 0;
    // Each of a person's devices reads three at a time.
    if (count >= AT_ONCE * 4) throw new Refusal(429, 'Too many pages at once.');
    this.reading.set(userId, count + 1);
    try {
      return await this.follow(address, userAgent);
    } finally {
      const left = (this.reading.get(userId) ?? 1) - 1;
      if (left) this.reading.set(userId, left);
      else this.reading.delete(userId);
    }
  }

  private async follow(address: string, userAgent: string) {
    const signal = AbortSignal.timeout(TIME_MS);
    let url = address;
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const answer = await this.ask(url, userAgent, signal).catch((failure) => {
        throw failure instanceof Refusal ? failure : new Refusal(502, 'This site does not answer.');
      });
      const { statusCode: status = 0, statusMessage = '', headers } = answer;
      if (status >= 300 && status < 400 && headers.location) {
        answer.destroy();
        if (!URL.canParse(headers.location, url)) throw forbidden('This address leads nowhere.');
        url = new URL(headers.location, url).href;
        continue;
      }
      const { body, isWhole } = await readBeginning(answer).catch(() => {
        throw new Refusal(504, 'This site takes too long.');
      });
      const content_type = headers['content-type'] ?? '';
      return { url, status, status_text: statusMessage, content_type, is_whole: isWhole, body: body.toString('base64') };
    }
    throw forbidden('This address leads on and on.');
  }

  private ask(address: string, userAgent: string, signal: AbortSignal): Promise<IncomingMessage> {
    if (!URL.canParse(address)) throw badRequest('This is no address.');
    const { protocol, hostname, port, pathname, search, username, password } = new URL(address);
    if (!/^https?:$/.test(protocol) || !['', '80', '443'].includes(port) || username || password)
      throw forbidden('Only websites can be read.');
    const host = hostname.replace(/^\[|\]$/g, '');
    const standIn = Object.hasOwn(this.sites, host) ? this.sites[host] : undefined;
    if (!standIn && isIP(host) && !isOutside(host)) throw forbidden('This address leads into a private network.');
    const request = protocol === 'https:' && !standIn ? requestSecure : requestPlain;
    return new Promise((done, failed) =>
      request({
        ...(standIn ? { host: '127.0.0.1', port: standIn } : { host, port: port || undefined, lookup: lookupOutside }),
        path: pathname + search,
        headers: { host: hostname, 'user-agent': userAgent, accept: 'text/html,image/*;q=0.9,*/*;q=0.5', 'accept-encoding': 'identity' },
        signal,
      })
        .on('response', done)
        // A site may answer by changing to another protocol. Nobody ends that connection but us.
        .on('upgrade', (_, connection) => {
          connection.destroy();
          failed(new Error('This site speaks something else.'));
        })
        .on('error', failed)
        .end(),
    );
  }
}

async function readBeginning(answer: IncomingMessage) {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MOST_BYTES) break;
  }
  return { body: Buffer.concat(chunks).subarray(0, MOST_BYTES), isWhole: size <= MOST_BYTES };
}
