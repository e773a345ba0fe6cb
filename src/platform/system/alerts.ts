import { Alert } from 'react-native';
import { cameUp } from '../screen/early-press';
import type { Alerts } from './alerts.types';

export const alerts: Alerts = {
  show(title, message, buttons, options) {
    // On Android a tap beside the dialog and the back button answer it too, as they do in browsers.
    const wayOut = buttons?.length === 1 ? buttons[0] : buttons?.find(({ style }) => style === 'cancel');
    const cancelable = Boolean(options?.isOptional || wayOut || !buttons?.length);
    const marked = buttons?.map(({ isChosen, ...button }) => (isChosen ? { ...button, text: `${button.text} ✓` } : button));
    cameUp();
    Alert.alert(title, message, marked, { cancelable, onDismiss: () => wayOut?.onPress?.() });
  },
  setPresenter: () => () => {},
};
