/** Only an iPhone's files move. */
export const presentAddress = (address: string) => address;
