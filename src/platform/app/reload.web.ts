const KEY = 'mivra:being-written';
let read = (): object => ({});

/** Starts the page anew at the same place, perhaps in the middle of a sentence: what is being written comes along. */
export function reloadPage() {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(read()));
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
