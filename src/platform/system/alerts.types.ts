export type AlertButton = {
  text: string;
  style?: 'default' | 'cancel' | 'destructive';
  /** It is how things are now. */
  isChosen?: boolean;
  onPress?: () => void;
};
export type AlertRequest = { title: string; message?: string; buttons: AlertButton[]; isOptional?: boolean };

export type Alerts = {
  /** The system's dialog. Without buttons it has one, "OK". An optional one can be left without an answer. */
  show(title: string, message?: string, buttons?: AlertButton[], options?: { isOptional: boolean }): void;
  /** Where the platform has no dialog of its own, the overlay layer draws it. Gives back the function that steps down. */
  setPresenter(presenter: (request: AlertRequest) => void): () => void;
};
