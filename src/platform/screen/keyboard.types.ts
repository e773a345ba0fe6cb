export type Keyboard = {
  /** Whether a field that has the focus raises a keyboard on the screen. */
  isOnScreen: boolean;
  /** The on-screen keyboard has appeared; the listener gets its height in points. Gives back the function that ends the listening. */
  onShow(listener: (height: number) => void): () => void;
  onHide(listener: () => void): () => void;
  /** Takes the focus from the text field that has it, and with it the keyboard. */
  dismiss(): void;
};
