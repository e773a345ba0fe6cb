/** Something can't be done for the moment, most often for want of a connection: another try may well succeed. */
export class NotNow extends Error {}
