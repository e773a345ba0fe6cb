const KEY = 'mivra:being-written';
type Texts = Record<string, string>;
let read = (): Texts => ({});

/** Starts the page anew at the same place, perhaps in the middle of a sentence: what is being written comes along. */
export function reloadPage() {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(read()));
  } finally {
    location.reload();
  }
}

export const textsAcrossReload = {
  follow(texts: () => Texts) {
    read = texts;
  },
  /** Once, for the page that comes after. */
  take(): Texts {
    const kept = sessionStorage.getItem(KEY);
    sessionStorage.removeItem(KEY);
    return JSON.parse(kept ?? '{}') as Texts;
  },
};
