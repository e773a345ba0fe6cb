/** The form in which messages name files of this device, and the path of such an address. */
export const addressOfFile = (path: string) => (path.startsWith('file://') ? path : `file://${path}`);
export const pathOfFile = (address: string) => address.replace(/^file:\/\//, '');

/** The address by which the phone's own code finds a path. What a picker gave is one already. */
export const uriOf = (path: string) =>
  /^[a-z]+:\/\//.test(path) ? path : `file://${encodeURI(path).replace(/[?#]/g, encodeURIComponent)}`;
export const pathOfUri = (uri: string) => decodeURIComponent(pathOfFile(uri));

/** Whether an address names something on this device. */
export const isLocalAddress = (address: string | null | undefined): address is string => /^(file:\/\/|content:\/\/|\/)/.test(address ?? '');
