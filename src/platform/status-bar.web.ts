/** A browser draws its own bars, scroll bars and form controls to suit the page. */
export function setStatusBarContent(style: 'dark-content' | 'light-content'): void {
  document.documentElement.style.colorScheme = style === 'dark-content' ? 'light' : 'dark';
}
