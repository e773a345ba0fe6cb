/** The page has read a choice of appearance before any script of the app ran, so that nothing is drawn in the other one first. */
export const chosenAppearance = globalThis.document?.documentElement.style.colorScheme;

/** A browser draws its own bars, scroll bars and form controls to suit the page. */
export function setStatusBarContent(style: 'dark-content' | 'light-content'): void {
  document.documentElement.style.colorScheme = style === 'dark-content' ? 'light' : 'dark';
}
