/** The form in which messages name files of this device, and the path of such an address. */
export const addressOfFile = (path: string) => (path.startsWith('file://') ? path : `file://${path}`);
export const pathOfFile = (address: string) => address.replace(/^file:\/\//, '');

/** Whether an address names something on this device. */
export const isLocalAddress = (address: string | null | undefined): address is string => /^(file:\/\/|content:\/\/|\/)/.test(address ?? '');
