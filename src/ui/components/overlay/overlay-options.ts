export type OverlayAction = {
  label: string;
  /** Started before the overlay leaves, and not waited for. */
  onPress: () => unknown;
  style?: 'default' | 'primary' | 'destructive';
  /** marks the current choice */
  isChosen?: boolean;
};

export type OverlayOptions = {
  type: 'toast' | 'modal' | 'actionSheet';
  /** Made up when it is missing or empty. */
  id?: string;
  title?: string;
  message?: string;
  /** Toasts only. */
  variant?: 'success' | 'error' | 'warning' | 'info';
  /** Milliseconds until a toast goes by itself, 4000 when missing. 0 or less: it stays until it is dismissed. */
  duration?: number | null;
  actions?: OverlayAction[];
  position?: 'top' | 'bottom';
};

/** `key` tells two overlays apart that were shown under the same id. */
export type OverlayRecord = OverlayOptions & { id: string; key: number };
