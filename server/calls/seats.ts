import { readJwt, writeJwt } from '../accounts/jwt';

/** The server that calls run on. Without settings of its own it is this server. */
export type CallServer = { url?: string; key: string; secret: string };

/** A person's place in a room. */
export type Seat = { identity: string; name: string; room: string };

const SECONDS = 6 * 3600;

/** An access token as a LiveKit server takes it. */
export function issueSeat({ identity, name, room }: Seat, { key, secret }: CallServer) {
  const now = Math.floor(Date.now() / 1000);
  const video = { room, roomJoin: true, canPublish: true, canSubscribe: true };
  return writeJwt({ iss: key, sub: identity, name, nbf: now, exp: now + SECONDS, video }, secret);
}

export function readSeat(token: string, { secret }: CallServer): Seat | undefined {
  const claims = readJwt(token, secret) as { sub: string; name: string; exp: number; video: { room: string } } | undefined;
  if (!claims?.video || claims.exp < Date.now() / 1000) return undefined;
  return { identity: claims.sub, name: claims.name, room: claims.video.room };
}
