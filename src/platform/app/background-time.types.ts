/** Soon after a phone's app has gone out of sight its scripts stand still. */
export type BackgroundTime = {
  /** how long they may run on at the most */
  longestMs: number;
  /** Has them run on, to be called as soon as the app is out of sight. Gives back the function that lets them rest. */
  take(): () => void;
  /** Has them run for this once there is a line, not before `afterMs` have passed. Only Android does that, until the system ends the app. */
  onceOnline(task: () => Promise<unknown>, afterMs: number): void;
};
