import { settings } from '@/platform/basics/settings';

/** The form in which the image view loads a file's path; every other address stays as it is. */
export function formatImageAddress(address: string): string {
  if (address.startsWith('/storage/')) return `file://${address}`;
  if (address.startsWith('file://')) return `file://${encodeURI(address.slice('file://'.length))}`;
  return address;
}

/** Where the media server has a person's picture, at twice the size for sharp screens. */
export function avatarAddress(picture: string, size: number): string {
  // A path that begins with a slash, or with a sign that browsers read as one, would make "//host": an address on another host.
  const name = picture.replace(/^[/\\\s]+/, '');
  return `${settings.mediaUrl}/${name}?width=${Math.round(size * 2)}&optimizer=image`;
}
