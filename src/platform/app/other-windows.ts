/** A phone shows the app once. */
export const startOthersAnew = () => {};
