/*
 * Runs drawings through `harmlessFile` and checks that plain ones come back as PNG pictures while
 * costly ones are rejected. The small helpers build SVG files from a red square, wrapped in as
 * many groups or entities as a case needs. The last test looks at a pixel instead of the type.
 */
import { expect, it } from 'vitest';
import { harmlessFile } from './harmless-file.web';

const BOX = '<rect width="2048" height="2048" fill="red"/>';
const drawing = (inner: string, before = '') =>
  new File([`${before}<svg xmlns="http://www.w3.org/2000/svg" width="2048" height="2048">${inner}</svg>`], 'a.svg', {
    type: 'image/svg+xml',
  });
/**
 * Each `group` must open exactly one `<g>`: a depth of 2 closes two after the square.
 */
const nested = (group: string, depth: number) => group.repeat(depth) + BOX + '</g>'.repeat(depth);
/**
 * One `&a;` stands for 2500 curves, so the 200 in the path make 500,000 out of a short file.
 */
const LONG = `<!DOCTYPE svg [<!ENTITY a "${'C0 2e3 2e3 0 9 9'.repeat(2500)}">]>`;
const PUBLIC = `<?xml version="1.0"?><!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "x.dtd" [<!ENTITY ns "http://www.w3.org/1999/xlink">]>`;

// Each of the refused ones keeps a page busy for 10 seconds and more.
it.each<[string, File, boolean]>([
  ['with a style', drawing(`<style>.a{fill:blue;opacity:.5}</style><g class="a">${BOX}</g>`), true],
  ['of another program', drawing(`<g xmlns:x="&ns;" style="opacity:1;fill-opacity:.5">${BOX.repeat(300)}</g>`, PUBLIC), true],
  ['with a filter by another spelling', drawing(`<style>g{f\\69lter:blur(99px)}</style>${nested('<g>', 200)}`), false],
  ['with a filter on a part', drawing(nested('<g style="f\\69lter:blur(99px)">', 200)), false],
  ['of two thousand sheets', drawing(nested('<g opacity=".9">', 2000)), false],
  ['of two thousand sheets by one rule', drawing(`<style>@media all{g{opacity:.9}}</style>${nested('<g>', 2000)}`), false],
  ['with a line of millions of turns', drawing(`<path stroke="red" stroke-width="900" d="M0 0${'&a;'.repeat(200)}"/>`, LONG), false],
])('a drawing %s', async (_, file, isDrawn) => {
  // Makes a rejection a plain word, so that one comparison serves both outcomes.
  const outcome = await harmlessFile(file).then(
    ({ type }) => type,
    () => 'refused',
  );
  expect(outcome).toBe(isDrawn ? 'image/png' : 'refused');
});

it('draws nothing by the styles that a file names before the drawing', async () => {
  const styled = drawing(nested('<g>', 2), '<?xml-stylesheet href="data:text/css,rect{fill:lime}"?>');
  const picture = await createImageBitmap(await harmlessFile(styled));
  const canvas = new OffscreenCanvas(1, 1);
  const pen = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  pen.drawImage(picture, 0, 0);
  // Red is the square's own fill. Had the lime rule applied, it would override that attribute and
  // give 0, 255, 0, 255.
  expect([...pen.getImageData(0, 0, 1, 1).data]).toEqual([255, 0, 0, 255]);
});
