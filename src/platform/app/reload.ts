type Texts = Record<string, string>;

/** Only a page has to start anew by itself. */
export const textsAcrossReload = {
  follow(_read: () => Texts) {},
  take: (): Texts => ({}),
};
