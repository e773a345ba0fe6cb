/*
 * Renders both text components in a real browser and compares the computed styles and the
 * accessible elements with what the props ask for. The table of cases covers how flags, props and
 * the caller's style are laid over one another; the tests after it cover icons and a missing font
 * map.
 */
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { GLYPHS } from '../icons/glyphs';
import { MivraText } from './MivraText';
import { QueltText } from './QueltText';

/**
 * Multiplying by 1.1 undoes the browser's divisor, and rounding hides what the division leaves
 * over, so cases can state nominal sizes.
 */
const look = ({ fontFamily, fontSize, lineHeight, letterSpacing, fontStyle, color }: CSSStyleDeclaration) => ({
  fontFamily,
  size: Math.round(Number.parseFloat(fontSize) * 1.1),
  line: Math.round(Number.parseFloat(lineHeight) * 1.1),
  letterSpacing,
  fontStyle,
  color,
});

/**
 * Only the properties that a case names are compared.
 */
type Look = Partial<ReturnType<typeof look>>;

/**
 * A line height that isn't divided comes out larger here: 34 times 1.1 is 37.4, hence 37 for
 * Title1_Strong.
 */
const cases: [what: string, text: ReactNode, expected: Look][] = [
  ['one flag', <QueltText BodyRegular letterSpacing={1}>a</QueltText>, { fontFamily: 'Quelt-Regular', size: 17, line: 22, letterSpacing: '-0.1px' }],
  ['a flag without letter spacing', <QueltText FootnoteRegular letterSpacing={1}>a</QueltText>, { size: 13, letterSpacing: '1px' }],
  [
    'several flags: the last of the table wins where it says something',
    <QueltText FootnoteRegular HeadlineItalic BodyRegular>a</QueltText>,
    { fontFamily: 'Quelt-Regular', size: 13, line: 18, letterSpacing: '-0.1px', fontStyle: 'italic' },
  ],
  ['a line height that stays', <QueltText Title1_Strong>a</QueltText>, { fontFamily: 'Quelt-Bold', size: 28, line: 37 }],
  ['the caller’s style over everything', <QueltText BodyRegular color="red" style={{ color: 'blue' }}>a</QueltText>, { color: 'rgb(0, 0, 255)' }],
  ['no colour', <QueltText color={null}>a</QueltText>, { color: 'rgb(17, 17, 17)' }],
  ['the app’s text', <MivraText Body Headline_strong>a</MivraText>, { fontFamily: 'Quelt-Regular', size: 17, line: 24, color: 'rgb(134, 135, 139)' }],
]; // biome-ignore format: one case a line

test.each(cases)('%s', async (_, text, expected) => {
  await render(text, { wrapper: Kit });
  expect(look(getComputedStyle(page.getByText('a').element()))).toMatchObject(expected);
});

test('a drawing of the icon font is read out by its name, and not at all without one', async () => {
  const { char } = GLYPHS['pin-fill'];
  await render(
    <>
      <QueltText BodyRegular role="img" aria-label="Pinned">
        {char}
      </QueltText>
      <QueltText BodyRegular role="img">
        {char}
      </QueltText>
    </>,
    { wrapper: Kit },
  );
  await expect.element(page.getByRole('img', { name: 'Pinned' })).toBeVisible();
  // The search by role passes over hidden elements, so the drawing without a label isn't counted.
  expect(page.getByRole('img').elements()).toHaveLength(1);
});

test('a text outside the font map says what is missing', async () => {
  // Rendered without Kit, which otherwise brings the font map.
  await expect(render(<QueltText BodyRegular>a</QueltText>)).rejects.toThrow('useFontConfig must be used inside FontProvider');
});
