type Dated = { id: string; createdAt: string };

/** Newest first. Equal times are ordered by id everywhere, or screens disagree and paging skips messages. */
export function newestFirst(a: Dated, b: Dated): number {
  if (a.createdAt !== b.createdAt) return a.createdAt < b.createdAt ? 1 : -1;
  return a.id === b.id ? 0 : a.id < b.id ? 1 : -1;
}
