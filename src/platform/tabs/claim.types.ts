/**
 * Gives the function that gives it back to the first who claims the name, for so many milliseconds; all others get nothing, in whichever tab of
 * the browser they are.
 */
export type Claim = (name: string, ms: number) => Promise<(() => void) | undefined>;
