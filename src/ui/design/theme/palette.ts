/** A colour in both schemes. */
export type Shade = readonly [light: string, dark: string];

type Rgb = readonly [red: number, green: number, blue: number];
type Tone = readonly [light: Rgb, dark: Rgb];

const tone = (light: Rgb, dark: Rgb): Tone => [light, dark];

/** The base colours from which the rest of the vocabulary follows. */
export const page = tone([255, 255, 255], [15, 15, 16]);
export const ink = tone([17, 17, 17], [255, 255, 255]);
export const slate = tone([71, 85, 105], [148, 163, 184]);
export const red = tone([238, 0, 5], [255, 66, 69]);
export const orange = tone([255, 141, 40], [255, 146, 48]);
export const yellow = tone([255, 204, 0], [255, 214, 0]);
export const green = tone([52, 199, 89], [48, 209, 88]);
export const teal = tone([0, 195, 208], [0, 210, 224]);
export const blue = tone([0, 101, 201], [56, 142, 254]);
export const purple = tone([203, 48, 224], [219, 52, 242]);
export const pink = tone([255, 45, 85], [255, 55, 95]);

const rgba = ([red, green, blue]: Rgb, alpha = 1) => `rgba(${red}, ${green}, ${blue}, ${alpha})`;

/** One colour under both schemes. */
export const both = (color: string): Shade => [color, color];

/** The tone, transparent by `alpha`. */
export const veil = ([light, dark]: Tone, alpha: number): Shade => [rgba(light, alpha), rgba(dark, alpha)];

/** The opaque colour that lies `share` of the way from the page to the tone. */
export function solid([light, dark]: Tone, share = 1): Shade {
  const blend = (from: Rgb, to: Rgb): Rgb => [
    Math.round(from[0] + (to[0] - from[0]) * share),
    Math.round(from[1] + (to[1] - from[1]) * share),
    Math.round(from[2] + (to[2] - from[2]) * share),
  ];
  return [rgba(blend(page[0], light)), rgba(blend(page[1], dark))];
}
