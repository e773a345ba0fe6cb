const KEY = 'mivra:being-written';
/** Whether this page has come after another one by itself. The person's other windows do so at the same moment. */
export const isStartedAnew = Boolean(globalThis.sessionStorage?.getItem(KEY));
let read: (() => object) | undefined;

/** Starts the page anew at the same place, perhaps in the middle of a sentence: what is being written comes along. */
export function reloadPage() {
  try {
    // What the page before has left, and nobody has taken yet, is for the next one.
    sessionStorage.setItem(KEY, read ? JSON.stringify(read()) : (sessionStorage.getItem(KEY) ?? '{}'));
  } finally {
    location.reload();
  }
}

export const keptAcrossReload = {
  follow(composers: () => object) {
    read = composers;
  },
  /** Once, for the page that comes after. */
  take(): object {
    const kept = sessionStorage.getItem(KEY);
    sessionStorage.removeItem(KEY);
    return JSON.parse(kept ?? '{}');
  },
};
