import { onBack } from './back.web';

const isWriting = () => document.activeElement?.matches('input, textarea') === true;

/** Escape leaves a screen, but takes nobody away from what they write. To be called before any screen is there: then it is asked last. */
export const leaveByKey = (leave: () => boolean) => void onBack(() => !isWriting() && leave());
