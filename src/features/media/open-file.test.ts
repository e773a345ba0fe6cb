/*
 * Follows openFile through its way back from a failure: the first opening is refused, the person
 * chooses to download again, and the new copy opens.
 */
import { expect, it, vi } from 'vitest';
import type { ChatMessage } from '@/chat/chat-message';
import type { MessageMedia } from '@/data/schema/messages';
import type { Attachments } from '@/messaging/media/attachments';
import { documents } from '@/platform/outside/documents';
import { alerts } from '@/platform/system/alerts';
import { openFile } from './open-file';

it('where a document may have moved, its person can have it anew, and it opens', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const said = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  // Only the first call fails; later ones succeed, so the second file can open.
  const opened = vi.spyOn(documents, 'open').mockRejectedValueOnce(new Error('gone')).mockResolvedValue();
  const attachments = {
    downloadMedia: async () => 'file:///old.pdf',
    downloadAgain: async () => 'file:///new.pdf',
  } as unknown as Attachments;
  const item = { name: 'plan.pdf', type: 'application/pdf' } as MessageMedia;
  vi.spyOn(documents, 'mayHaveMoved', 'get').mockReturnValue(true);
  await openFile(attachments, {} as ChatMessage, item);
  const [title, , buttons] = said.mock.lastCall ?? [];
  expect(title).toBe('Unable to Open Document');
  // The button's handler starts the download without returning a promise, so the test has to wait
  // until the second opening shows up.
  buttons?.find(({ text }) => text === 'Download')?.onPress?.();
  await vi.waitFor(() => expect(opened.mock.calls.map(([file]) => file.path)).toEqual(['/old.pdf', '/new.pdf']));
  // The offer itself is the one alert; a successful second try adds none.
  expect(said).toHaveBeenCalledTimes(1);
});
