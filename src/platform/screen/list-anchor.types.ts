/** Where a list's rows stand in it, in points from its start. */
export type ListRows = {
  /** the first row that is visible at this offset */
  at(offset: number): string | undefined;
  topOf(id: string): number | undefined;
};
