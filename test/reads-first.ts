/**
 * Runs in the page: whoever opens a menu, a sheet or a question reads it before they press. Until then a test's click finds the way to
 * everything barred, and waits. A test of hasty people puts `isHasty` into its window.
 */
export function readsFirst() {
  const READ_MS = 450;
  const LAID_ABOVE = '[role=menu], [role=dialog], [role=alertdialog], [aria-modal=true]';
  const bar = document.createElement('div');
  bar.style.cssText = 'position: fixed; inset: 0; z-index: 2147483647';
  bar.addEventListener('mousedown', (event) => event.preventDefault());
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isNew = (node: Node) => node instanceof Element && (node.matches(LAID_ABOVE) || node.querySelector(LAID_ABOVE));
  new MutationObserver((changes) => {
    if (bar.isConnected && !document.querySelector(LAID_ABOVE)) bar.remove();
    if ('isHasty' in window || !changes.some(({ addedNodes }) => [...addedNodes].some(isNew))) return;
    document.documentElement.append(bar);
    clearTimeout(timer);
    timer = setTimeout(() => bar.remove(), READ_MS);
  }).observe(document, { childList: true, subtree: true });
}
