/*
 * Renders one long Hebrew name in a wide and in a narrow box and compares the pieces that a reader
 * sees.
 */
import { View } from 'react-native';
import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../test/kit';
import { FileName } from './FileName';

const HEBREW = 'סיכום פגישה תקציב שנתי final version.docx';

it.each([
  ['stays in one piece where it fits, which alone reads in the right order', 500, [HEBREW]],
  ['is cut between words that run from right to left where it is too long', 200, ['סיכום פגישה תקציב שנתי ', 'final version.docx']],
])('a Hebrew file name %s', async (_, width, pieces) => {
  await render(
    <View style={{ width }}>
      <FileName BodyRegular name={HEBREW} />
    </View>,
    { wrapper: Kit },
  );
  // Leaves out the hidden measuring copy and undoes the marks and no-break blanks that FileName
  // adds.
  const shown = () =>
    [...document.querySelectorAll('[dir=auto]')]
      .filter((text) => !text.closest('[aria-hidden=true]'))
      .map((text) => text.textContent?.replace(/\u200f/g, '').replace(/\u00a0/g, ' '));
  // Polled, because the cut comes only after onLayout has reported both widths.
  await expect.poll(shown).toEqual(pieces);
});
