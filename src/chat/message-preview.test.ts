/*
 * Checks the single line that stands for a message, both as the last one of a conversation and as
 * quoted in a reply. Text wins if it has any visible character; otherwise the kind of the message
 * or its media supply the words.
 */
import { expect, test } from 'vitest';
import { getMessagePreviewText, getReplyPreviewText } from './message-preview';

// The rows follow the order of the checks: a deletion hides the content, and content goes before
// the kind. Blank content of a system message comes back unchanged, since just a missing or empty
// one gets the label.
test.each([
  ['', undefined],
  ['Message deleted', { content: 'hi', deletedAt: '2026-01-01T00:00:00Z' }],
  ['Message deleted', { content: 'hi', isDeletedForAll: true }],
  [' @[ann ](u1) ', { content: ' @[ann ](u1) ', type: 'text' }],
  ['', { content: '   ', type: 'text' }],
  ['Meet here', { content: 'Meet here', type: 'location' }],
  ['Location', { content: '', type: 'location' }],
  ['System message', { content: '', type: 'system' }],
  ['  ', { content: '  ', type: 'system' }],
  ['Photo', { content: null, type: 'media', media: [{ type: 'image/png' }] }],
])('a message shows as %j', (preview, message) => {
  expect(getMessagePreviewText(message)).toBe(preview);
});

test.each([
  ['2 Photos', ['image/png', 'IMAGE/PNG']],
  ['Photo', ['image/png', 'application/pdf']],
  ['Video', ['video/mp4', 'audio/aac']],
  ['Media', ['image/png', 'video/mp4']],
  ['Attachment', ['audio/aac', 'application/pdf']],
  ['Audio', ['audio/aac', 'audio/aac']],
  ['3 Documents', ['application/pdf', 'application/zip', 'text/x-document']],
  ['Attachment', ['text/plain']],
  ['', []],
])('media show as %j', (preview, types) => {
  // The single space counts as blank, so the media decide.
  expect(
    getReplyPreviewText(
      ' ',
      types.map((type) => ({ type })),
    ),
  ).toBe(preview);
});

test('an animation counts as a photo whatever its type says', () => {
  expect(getReplyPreviewText(null, [{ type: '', metadata: { isGif: true } }])).toBe('Photo');
});
