/** Does something once that would disturb the app in another window. A phone has one. */
export const ifAlone = (task: () => Promise<void>): Promise<void> => task();
