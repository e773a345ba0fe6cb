export const LARGEST_DRAWING = 50_000;

/**
 * The drawing, if it is so plain that a browser paints it at once. A few lines can name filters, patterns and copies of copies that keep a
 * page busy for minutes, and nothing but the page itself can paint a drawing. Only what was looked at here is given back: around it a file
 * can name other styles, and in it stand for more than it says.
 */
export function simpleDrawing(text: string): string | undefined {
  if (text.length > LARGEST_DRAWING) return undefined;
  const drawing = new DOMParser().parseFromString(text, 'image/svg+xml');
  const written = drawing.documentElement.outerHTML;
  if (written.length > 2 * LARGEST_DRAWING) return undefined;
  const parts = [...drawing.querySelectorAll<SVGElement>('*')];
  const isPlain = parts.every(
    (part) =>
      PLAIN.has(part.localName) &&
      [...part.attributes].every(
        ({ name, value }) => !HEAVY.test(name) && !HEAVY.test(value) && !(name === 'style' && ESCAPED.test(value)),
      ) &&
      (part.localName !== 'style' || !(HEAVY.test(part.textContent ?? '') || ESCAPED.test(part.textContent ?? ''))),
  );
  return isPlain && layersIn(drawing, parts) <= MOST_LAYERS ? written : undefined;
}

const HEAVY = /filter|mask|dash|blend|shadow|clip-path|pattern|@import|animation|will-change/i;
/** Any of these words can be written so. */
const ESCAPED = /\\/;
const PLAIN = new Set(
  `svg g defs title desc metadata style script path rect circle ellipse line polyline polygon text tspan
   linearGradient radialGradient stop`.split(/\s+/),
);

/** Each part that can be seen through as a whole is painted on a sheet of its own, as large as the drawing. */
const MOST_LAYERS = 60;
const isSeenThrough = (opacity: string | null | undefined) => Boolean(opacity) && Number(opacity) !== 1;

function layersIn(drawing: Document, parts: SVGElement[]): number {
  let layers = parts.filter((part) => isSeenThrough(part.getAttribute('opacity')) || isSeenThrough(part.style?.opacity)).length;
  for (const { localName, textContent } of parts) {
    if (localName !== 'style') continue;
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(textContent ?? '');
    for (const rule of sheet.cssRules) {
      const isOne = rule instanceof CSSStyleRule && !rule.cssRules?.length;
      if (!isOne) layers += /opacity/.test(rule.cssText) ? parts.length : 0;
      else if (isSeenThrough(rule.style.opacity)) layers += drawing.querySelectorAll(rule.selectorText).length;
    }
  }
  return layers;
}
