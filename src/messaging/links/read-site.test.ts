import { expect, it, vi } from 'vitest';

const streamingFetch = vi.hoisted(() => vi.fn(async (_address: string) => new Response('')));
vi.mock('@/platform/transfer/streaming-fetch', () => ({ streamingFetch }));

it('a phone asks the host that was judged, however the address is written', async () => {
  // The file of the phone itself, which Node would pass over.
  const path = './read-site.ts';
  const { readSite }: typeof import('./read-site') = await import(/* @vite-ignore */ path);
  await readSite('http://garden.example\\@127.0.0.1/', 'agent');
  expect(streamingFetch.mock.lastCall?.[0]).toBe('http://garden.example/@127.0.0.1/');
});
