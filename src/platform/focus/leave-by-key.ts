/** A phone's back button leaves a screen by itself. */
export const leaveByKey = (_leave: () => boolean) => {};
