/** A phone keeps what an app has stored. */
export const askToKeepData = async (_hasBackup: boolean) => {};
