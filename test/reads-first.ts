/**
 * Runs in the page: whoever opens something reads it before they press on. Until then a test's click finds the way barred, and waits: to
 * everything when a menu, a sheet or a question has come up, and in the whole app also to what lies where the last press was. A test of
 * hasty people puts `isHasty` into its window.
 */
export function readsFirst(isWholeApp = false) {
  const READ_MS = 450;
  const LAID_ABOVE = '[role=menu], [role=dialog], [role=alertdialog], [aria-modal=true]';
  const makeBar = () => {
    const bar = document.createElement('div');
    bar.addEventListener('mousedown', (event) => event.preventDefault());
    let timer: ReturnType<typeof setTimeout> | undefined;
    return {
      bar,
      put(place: string) {
        if ('isHasty' in window) return;
        bar.style.cssText = `position: fixed; z-index: 2147483647; ${place}`;
        document.documentElement.append(bar);
        clearTimeout(timer);
        // Nobody reads what isn't drawn yet.
        requestAnimationFrame(() => {
          clearTimeout(timer);
          timer = setTimeout(() => bar.remove(), READ_MS);
        });
      },
    };
  };
  const [whole, spot] = [makeBar(), makeBar()];
  const isNew = (node: Node) => node instanceof Element && (node.matches(LAID_ABOVE) || node.querySelector(LAID_ABOVE));
  new MutationObserver((changes) => {
    if (whole.bar.isConnected && !document.querySelector(LAID_ABOVE)) whole.bar.remove();
    if (changes.some(({ addedNodes }) => [...addedNodes].some(isNew))) whole.put('inset: 0');
  }).observe(document, { childList: true, subtree: true });
  const pressed = ({ detail, clientX, clientY }: MouseEvent) =>
    detail && spot.put(`left: ${clientX - 25}px; top: ${clientY - 25}px; width: 50px; height: 50px`);
  if (isWholeApp) document.addEventListener('click', pressed, true);
}
