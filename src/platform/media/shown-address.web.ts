import { useEffect, useSyncExternalStore } from 'react';
import { parseUrl } from '../basics/parse-url';
import { settings } from '../basics/settings';
import { fileAt } from '../disk/file-system.web';
import { pickedFile } from '../outside/picked-files.web';
import { harmlessFile } from './harmless-file.web';
import type { MostPoints, UseShownAddress } from './shown-address.types';

type Lent = { url: string; users: number };

/** A file that was on the screen a moment ago shows at once when it comes back. */
const MOST_IDLE = 300;
const lent = new Map<string, Lent>();
const listeners = new Set<() => void>();

const listen = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** Nothing can be loaded from there: the view says what is missing. */
const NOTHING = 'data:,';

const nameOf = (address: string, mostPoints?: MostPoints) => (mostPoints ? `${mostPoints} ${address}` : address);

function borrow(address: string, mostPoints?: MostPoints) {
  const name = nameOf(address, mostPoints);
  const entry = lent.get(name) ?? { url: '', users: 0 };
  entry.users++;
  lent.delete(name);
  lent.set(name, entry);
  if (entry.url || entry.users > 1) return;
  const tell = (url: string) => {
    entry.url = url;
    for (const listener of listeners) listener();
  };
  find(address, mostPoints).then(tell, () => tell(NOTHING));
}

async function find(address: string, mostPoints?: MostPoints): Promise<string> {
  const file = isFile(address) ? await fileAt(pathOf(address)) : isRemote(address) ? await fetched(address) : undefined;
  const url = file ? URL.createObjectURL(await harmlessFile(file)) : address;
  if (!mostPoints || (await pointsOf(url)) <= mostPoints) return url;
  if (url !== address) URL.revokeObjectURL(url);
  return NOTHING;
}

const pathOf = (address: string) => (isPicked(address) ? address : decodeURI(address.slice('file://'.length)));
const isRemote = (address: string) => /^https?:/i.test(address);

/** More than any picture that is shown unasked. */
const MOST_BYTES = 30_000_000;

const isOwnServers = (address: string) =>
  [settings.serverUrl, settings.mediaUrl, settings.gifUrl].some((own) => own && parseUrl(own)?.origin === parseUrl(address)?.origin);

/**
 * Whoever sends an address decides what lies there, another thing each time it is asked for, or a drawing that holds up the page: what was
 * looked at is what is shown. Nor may it lead on, into the network that its reader is in. Where the app's own pictures are, a line that is
 * away may be back for the view.
 */
async function fetched(address: string): Promise<Blob | undefined> {
  const isOwn = isOwnServers(address);
  const response = await fetch(address, { credentials: 'omit', redirect: isOwn ? 'follow' : 'error' }).catch((failure) => {
    if (isOwn) return undefined;
    throw failure;
  });
  if (!response) return undefined;
  const reader = response.ok ? response.body?.getReader() : undefined;
  if (!reader) throw new Error('There is no picture.');
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let bytes = 0;
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    bytes += piece.value.length;
    if (bytes > MOST_BYTES) {
      void reader.cancel();
      throw new Error('This picture is too large.');
    }
    pieces.push(piece.value);
  }
  return new Blob(pieces, { type: response.headers.get('content-type')?.replace(/;.*/, '') ?? '' });
}

/** An element that nobody sees knows a picture's measures from its first bytes, and never unpacks it. */
async function pointsOf(url: string): Promise<number> {
  const picture = new Image();
  const isRead = new Promise((done) => {
    picture.onload = done;
    // The view will tell that it can't be loaded.
    picture.onerror = done;
  });
  picture.src = url;
  await isRead;
  return picture.naturalWidth * picture.naturalHeight;
}

function giveBack(name: string) {
  const entry = lent.get(name);
  if (!entry) return;
  entry.users--;
  // The line may be back when it is wanted again.
  if (!entry.users && entry.url === NOTHING) lent.delete(name);
  const idle = [...lent].filter(([, { users }]) => !users);
  for (const [oldest, { url }] of idle.slice(0, Math.max(0, idle.length - MOST_IDLE))) {
    lent.delete(oldest);
    URL.revokeObjectURL(url);
  }
}

const isPicked = (address: string) => pickedFile(address) !== undefined;
const isFile = (address: string) => address.startsWith('file://') || isPicked(address);

export const useShownAddress: UseShownAddress = (address, mostPoints) => {
  const isLent = isFile(address) || Boolean(address && mostPoints);
  useEffect(() => {
    if (!isLent) return;
    borrow(address, mostPoints);
    return () => giveBack(nameOf(address, mostPoints));
  }, [address, mostPoints, isLent]);
  const url = useSyncExternalStore(listen, () => lent.get(nameOf(address, mostPoints))?.url ?? '');
  return isLent ? url : address;
};
