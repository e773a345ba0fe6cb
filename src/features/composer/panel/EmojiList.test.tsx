import { View } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { EmojiList } from './EmojiList';

test('what was sent comes to the front and moves nothing that is looked at', async () => {
  const place = { current: { tab: 'Emoji', category: 'food_drink' } };
  const List = ({ recent }: { recent: string[] }) => (
    <View style={{ height: 300 }}>
      <EmojiList place={place} recent={recent} onSelectEmoji={() => {}} onDeleteCharacter={() => {}} />
    </View>
  );
  const { rerender } = await render(<List recent={[]} />, { wrapper: Kit });
  const grapes = page.getByRole('button', { name: '🍇', exact: true });
  await expect.element(grapes).toBeVisible();
  const top = () => grapes.element().getBoundingClientRect().top;
  const before = top();
  await rerender(<List recent={['🍕']} />);
  await expect.element(page.getByRole('button', { name: 'recent' })).toBeVisible();
  await expect.poll(top).toBe(before);
});
