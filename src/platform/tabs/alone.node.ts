/**
 * Runs the task at once, without asking for a lock.
 */
export const ifAlone = (task: () => Promise<void>): Promise<void> => task();
