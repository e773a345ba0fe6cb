import { alerts } from '@/platform/system/alerts';

let isShown = false;

/** The session-ended dialog. It can be raised from anywhere; while one is open, a further call adds none. */
export const useErrorDialog = () => ({
  showErrorDialog({ message, buttonText, onButtonPress }: { message: string; buttonText: string; onButtonPress: () => void }) {
    if (isShown) return;
    isShown = true;
    const press = () => {
      isShown = false;
      onButtonPress();
    };
    alerts.show(message, undefined, [{ text: buttonText, onPress: press }]);
  },
});
