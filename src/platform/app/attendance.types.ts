/** Whether somebody is known to use what is on the screen. */
export type Attendance = {
  isHere(): boolean;
  /** Told once when somebody begins to. Gives back the function that ends the listening. */
  onArrival(listener: () => void): () => void;
};
