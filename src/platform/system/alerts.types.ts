export type AlertButton = {
  text: string;
  style?: 'default' | 'cancel' | 'destructive';
  /** marks the current choice */
  isChosen?: boolean;
  onPress?: () => void;
};
/** Once the signal is given nobody waits for an answer any more. Only phones leave the dialog where it is. */
export type AlertOptions = { isOptional?: boolean; signal?: AbortSignal };
export type AlertRequest = AlertOptions & { title: string; message?: string; buttons: AlertButton[] };

export type Alerts = {
  /** The system's dialog. Without buttons it has one, "OK". An optional one can be left without an answer. */
  show(title: string, message?: string, buttons?: AlertButton[], options?: AlertOptions): void;
  /** Where the platform has no dialog of its own, the overlay layer draws it. Gives back the function that steps down. */
  setPresenter(presenter: (request: AlertRequest) => void): () => void;
};
