/** The box in which a list stands, which is higher than what can be seen of it. Lengths are in points, from the list's start. */
export type ListScroller = {
  /** how much of the list can be seen: nothing while another screen covers it */
  height(): number;
  offset(): number;
  scrollTo(offset: number, isSmooth?: boolean): void;
  /** Whether what is seen stays where it is by itself while rows come, go or grow above. */
  keepsRows: boolean;
};

/** What the list itself knows, and who wants to hear of every movement and of a new size. */
export type ScrolledList = Pick<ListScroller, 'height' | 'offset'> & { moved(): void; resized(): void };
