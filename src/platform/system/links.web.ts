/** A page that follows a link is a new page. */
export const linkEvents = { on: () => () => {} };

// The navigator soon writes addresses of its own.
const { pathname, search } = globalThis.location ?? { pathname: '/', search: '' };

/** The page's address, in the form that links have on phones. */
export const launchLink = async (): Promise<string | null> => `mivra:/${pathname}${search}`;

export const openAppSettings = () => {};
