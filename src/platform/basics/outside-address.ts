import { parseUrl } from './parse-url';

const INNER_NAMES = /(?:^|\.)(?:localhost|local|localdomain|internal|intranet|lan|home|corp|arpa)$/;

const isInnerV4 = ([a = 0, b = 0]: number[]) =>
  a === 0 ||
  a === 10 ||
  a === 127 ||
  a >= 224 ||
  (a === 100 && b >= 64 && b < 128) ||
  (a === 169 && b === 254) ||
  (a === 172 && b >= 16 && b < 32) ||
  (a === 192 && (b === 0 || b === 168)) ||
  (a === 198 && (b === 18 || b === 19));

/** The internet's own, but for those that carry an address of the older kind in them. */
const isOuterV6 = (address: string) => /^[23][\da-f]{3}:/.test(address) && !/^(?:2002:|2001:(?:0|db8)?:)/.test(address);

/**
 * Whether an address that somebody sent leads out into the internet, and to nothing but a website. Anything else could be a printer, a
 * router or a service of the network that this device is in.
 */
export function leadsOutside(address: string): boolean {
  // Parsing also brings all ways to write an address in numbers into one form.
  const url = parseUrl(address);
  if (!url) return false;
  const { protocol, port, hostname, username, password } = url;
  if (!/^https?:$/.test(protocol) || !['', '80', '443'].includes(port) || username || password) return false;
  // A phone keeps a host as it was written, but asks for the one that is meant by it.
  const plain = hostname.normalize('NFKC').replace(/\p{Default_Ignorable_Code_Point}/gu, '');
  if (plain !== hostname) return leadsOutside(`${protocol}//${plain}`);
  if (hostname.startsWith('[')) return isOuterV6(hostname.slice(1, -1));
  const name = hostname.replace(/\.$/, '');
  if (/^\d+\.\d+\.\d+\.\d+$/.test(name)) return !isInnerV4(name.split('.').map(Number));
  return name.includes('.') && !INNER_NAMES.test(name);
}
