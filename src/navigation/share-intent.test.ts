/*
 * Feeds links to the share module with one listener that throws and one that records, then checks
 * who heard what. The module keeps its listeners in one set that outlives a test, so the test
 * takes both out again itself.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ShareIntentModule } from './share-intent';

afterEach(() => vi.restoreAllMocks());

test('a share by link reaches everybody who listens, whoever of them fails; an empty one and other links reach nobody', () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const heard = vi.fn();
  const broken = () => {
    throw new Error('broken');
  };
  ShareIntentModule.addListener(broken);
  ShareIntentModule.addListener(heard);
  const links = ['mivra://actions/share?url=https%3A%2F%2Flake.example', 'mivra://actions/share', 'mivra://conversations/share'];
  expect(links.map(ShareIntentModule.takeLink)).toEqual([true, true, false]);
  expect(heard.mock.calls).toEqual([[[{ mimeType: 'text/plain', data: 'https://lake.example', source: 'external' }]]]);
  expect(failed).toHaveBeenCalledOnce();
  ShareIntentModule.removeListener(broken);
  ShareIntentModule.removeListener(heard);
  // This link was delivered above, so a count that stays at one shows that a removed listener
  // hears nothing more.
  ShareIntentModule.takeLink(links[0] ?? '');
  expect(heard).toHaveBeenCalledOnce();
});
