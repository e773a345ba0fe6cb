import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { KeyboardProvider } from './keyboard-space';

test('a keyboard that lies over the page, as on an iPhone, hides neither its top nor its end', async () => {
  const view = window.visualViewport as VisualViewport;
  const whole = document.documentElement.clientHeight;
  // which only the tests' page has
  document.body.style.minHeight = '0';
  const become = (now: Partial<VisualViewport>) => {
    for (const [name, value] of Object.entries(now)) Object.defineProperty(view, name, { value, configurable: true });
    view.dispatchEvent(new Event('resize'));
  };
  await render(
    <KeyboardProvider>
      <div style={{ position: 'fixed', inset: 0 }} data-testid="page" />
    </KeyboardProvider>,
  );
  const seen = () => {
    const { top, height } = document.querySelector('[data-testid=page]')?.getBoundingClientRect() ?? {};
    return { top, height };
  };
  become({ height: whole - 300, offsetTop: 180 });
  expect(seen()).toEqual({ top: 180, height: whole - 300 });
  // Fingers that zoom in move over the page as it is.
  become({ height: whole / 2, offsetTop: 50, scale: 2 });
  expect(seen()).toEqual({ top: 0, height: whole });
  become({ height: whole, offsetTop: 0, scale: 1 });
  expect(seen()).toEqual({ top: 0, height: whole });
});
