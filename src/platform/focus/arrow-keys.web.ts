const STEPS: Record<string, 1 | -1> = { ArrowLeft: -1, ArrowRight: 1 };

/** The left and right arrow keys as steps, while nobody writes. Gives back the function that ends it. */
export function onArrowKeys(step: (by: 1 | -1) => void): () => void {
  const pressed = (event: KeyboardEvent) => {
    const by = STEPS[event.key];
    const isWriting = event.target instanceof Element && event.target.matches('input, textarea, video');
    // With Alt or Command the browser goes back.
    if (!by || isWriting || event.altKey || event.metaKey) return;
    event.preventDefault();
    step(by);
  };
  window.addEventListener('keydown', pressed);
  return () => window.removeEventListener('keydown', pressed);
}
