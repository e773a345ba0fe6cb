import { clock } from '@/platform/basics/clock';
import { madeAt } from '@/platform/basics/ids';
import type { ChatMessage } from './chat-message';
import { timeOf } from './message-order';
import type { ChatStoreApi } from './store/chat-store';

/** so long a text can be edited after it was written */
export const EDIT_TIME_LIMIT_MS = 900_000;

/** Measured from the time in the id, which this device's own clock gave: the message's date follows the server's clock, and the two may differ. */
export const ageOf = ({ id, createdAt }: Pick<ChatMessage, 'id' | 'createdAt'>) => clock.now() - (madeAt(id) ?? timeOf(createdAt));

/** Whether the person may still correct the message. */
export const isEditable = (message: Pick<ChatMessage, 'id' | 'type' | 'createdAt' | 'deletedAt' | 'senderId'>, userId: string) =>
  message.senderId === userId && !message.deletedAt && message.type !== 'unknown' && ageOf(message) < EDIT_TIME_LIMIT_MS;

/** Puts the message's text, or what has become of it meanwhile, into the composer. */
export function startEdit(
  store: ChatStoreApi,
  composerKey: string,
  { id, content }: Pick<ChatMessage, 'id' | 'content'>,
  text = content ?? '',
) {
  const { getComposerText, getComposerEditContext, setComposerEditContext, setComposerText } = store.getState();
  const setAside = getComposerEditContext(composerKey)?.setAside ?? getComposerText(composerKey);
  setComposerEditContext(composerKey, { messageId: id, originalContent: content ?? '', editStartTime: clock.now(), setAside });
  setComposerText(composerKey, text);
}

/** Ends the edit and brings back the draft from before it. */
export function endEdit(store: ChatStoreApi, composerKey: string) {
  const { getComposerEditContext, clearComposerEditContext, clearComposerText, setComposerText } = store.getState();
  const { setAside } = getComposerEditContext(composerKey) ?? {};
  clearComposerEditContext(composerKey);
  if (setAside) setComposerText(composerKey, setAside);
  else clearComposerText(composerKey);
}

/** Gives what tells once whether the field has been left as it is since now. */
export function watchField(store: ChatStoreApi, composerKey: string) {
  const contents = () => {
    const { composerTexts, composerMedia, composerReplyContext, composerEditContext } = store.getState();
    return [composerTexts, composerMedia, composerReplyContext, composerEditContext].map((all) => all[composerKey]);
  };
  const before = contents();
  let isLeftAlone = true;
  const stop = store.subscribe(() => {
    if (contents().some((one, at) => one !== before[at])) isLeftAlone = false;
  });
  return () => {
    stop();
    return isLeftAlone;
  };
}
