import type { Channel } from 'phoenix';
import { useEffect, useState } from 'react';
import { type ChatStoreApi, useChatStoreApi } from '@/chat/store/chat-store';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';

const IDLE_MS = 3000;
/** The others' screens end the typing sign by themselves after a while, so it is sent again before that. */
const AGAIN_MS = 12_000;

export function typingSignal(store: ChatStoreApi) {
  /** the channel that was told and is still to hear of the end */
  let told: Channel | null = null;
  let toldAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const stop = () => {
    clearTimeout(timer);
    if (told && told === store.getState().getChannel()) told.push('typing', { typing: false });
    told = null;
  };
  const start = () => {
    const channel = store.getState().getChannel();
    if (!channel) return log.warn('No channel available for typing indicator');
    if (told !== channel || clock.now() - toldAt > AGAIN_MS) {
      channel.push('typing', { typing: true });
      toldAt = clock.now();
    }
    told = channel;
    clearTimeout(timer);
    timer = setTimeout(stop, IDLE_MS);
  };
  return { start, stop, end: () => clearTimeout(timer) };
}

/** Tells the others in the open conversation that somebody is writing, once, and when they pause. */
export function useTypingSignal() {
  const store = useChatStoreApi();
  const [signal] = useState(() => typingSignal(store));
  // Only the timer: leaving the channel ends the sign on the others' screens.
  useEffect(() => signal.end, [signal]);
  return signal;
}
