/** A phone shows the app once. */
export const startOthersAnew = (_change: 'signed in' | 'signed out') => {};
export const showsSignIn = (_isShown: boolean) => {};
