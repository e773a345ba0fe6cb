/*
 * Checks which stored columns change on their way to the server: JSON text is parsed, and a 0 or 1
 * becomes a boolean only where the table lists that flag.
 */
import { expect, it } from 'vitest';
import { transformOpData } from './upload-body';

it('sends flags as the server takes them', () => {
  const stored = { is_private: 1, is_encrypted: 0, require_admin_approval: 1, can_add_members: 0, name: 'Choir' };
  expect(transformOpData('conversations', stored)).toEqual({ ...stored, is_private: true, is_encrypted: false });
  expect(transformOpData('devices', stored)).toEqual(stored);
  expect(transformOpData('message_links', { metadata: '{"a":1}' })).toEqual({ metadata: { a: 1 } });
  // Text that isn't valid JSON goes through unchanged instead of throwing.
  expect(transformOpData('message_links', { metadata: '{' })).toEqual({ metadata: '{' });
});
