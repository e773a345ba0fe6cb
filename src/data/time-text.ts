/** A moment as callers hold it: time text, a date or milliseconds. */
export type Moment = string | Date | number;

/** Stored times are compared as text. Text stays exactly as it came; the client's own times all have one form. */
export function timeText(moment: Moment): string {
  if (typeof moment === 'string') return moment;
  return new Date(moment).toISOString();
}

export const timeOrNull = (moment: Moment | null | undefined) => (moment ? timeText(moment) : null);

/** A record whose times may also be given as dates, or left out. */
export type WithMoments<Row, Field extends keyof Row> = Omit<Row, Field> & { [Name in Field]?: Moment | null };
