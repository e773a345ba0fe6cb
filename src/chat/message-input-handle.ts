/** What screens and messages ask of the composer below them. */
export type MessageInputHandle = {
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  closeEmojiPicker(): void;
};
