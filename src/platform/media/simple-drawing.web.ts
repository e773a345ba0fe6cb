export const LARGEST_DRAWING = 50_000;

/**
 * Whether a drawing is so plain that a browser paints it at once. A few lines can name filters, patterns and copies of copies that keep a
 * page busy for minutes, and nothing but the page itself can paint a drawing.
 */
export function isSimpleDrawing(text: string): boolean {
  if (text.length > LARGEST_DRAWING) return false;
  const drawing = new DOMParser().parseFromString(text, 'image/svg+xml');
  return [...drawing.querySelectorAll('*')].every(
    (part) =>
      PLAIN.has(part.localName) &&
      [...part.attributes].every(({ name, value }) => !HEAVY.test(name) && !HEAVY.test(value)) &&
      (part.localName !== 'style' || !HEAVY.test(part.textContent ?? '')),
  );
}

const HEAVY = /filter|mask|dash|blend|shadow|clip-path|pattern|@import|animation/i;
const PLAIN = new Set(
  `svg g defs title desc metadata style script path rect circle ellipse line polyline polygon text tspan
   linearGradient radialGradient stop`.split(/\s+/),
);
