/** Only a page has to start anew by itself. */
export const keptAcrossReload = {
  follow(_read: () => object) {},
  take: (): object => ({}),
};
