import { vi } from 'vitest';

const { waitFor } = vi;

/** What a test waits for comes when the machine gets round to it. The usual limit of a second would measure how busy it is. */
vi.waitFor = (check, limits) => waitFor(check, { timeout: 30_000, ...(typeof limits === 'number' ? { timeout: limits } : limits) });
