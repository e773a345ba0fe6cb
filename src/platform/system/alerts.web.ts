/*
 * Hands dialogs to whichever presenter is set, and keeps them in order while there is none.
 */
import type { AlertRequest, Alerts } from './alerts.types';

let presenter: ((request: AlertRequest) => void) | undefined;
const waiting: AlertRequest[] = [];

export const alerts: Alerts = {
  show(title, message, buttons, options) {
    const request = { title, message, buttons: buttons?.length ? buttons : [{ text: 'OK' }], ...options };
    if (presenter) presenter(request);
    else waiting.push(request);
  },
  setPresenter(next) {
    presenter = next;
    for (const request of waiting.splice(0)) next(request);
    return () => {
      // A presenter that steps down late must not remove the one that replaced it.
      if (presenter === next) presenter = undefined;
    };
  },
};
