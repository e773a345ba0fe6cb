import { onBack } from '../screen/back.web';

function isWriting() {
  const { activeElement: field } = document;
  return (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) && field.value !== '';
}

/** Escape leaves a screen, but takes nobody away from what they write. To be called before any screen is there: then it is asked last. */
export const leaveByKey = (leave: () => boolean) => void onBack(() => !isWriting() && leave());
