/** No history repeats itself so often. An archive that unpacks to more was made to fill the device. */
const MOST_TIMES = 100;

export const mostUnpacked = (archiveSize: number) => archiveSize * MOST_TIMES;
export const TOO_LARGE = 'The archive unpacks to more than it can honestly hold.';
