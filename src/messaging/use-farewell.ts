import { useRef, useState } from 'react';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';
import { alerts } from '@/platform/system/alerts';
import type { AlertButton } from '@/platform/system/alerts.types';
import { useMessageService } from './use-message-service';

/** so long the last messages may take */
const SENDING_MS = 20_000;

const countOf = (messages: number) => (messages === 1 ? '1 message' : `${messages} messages`);

type Farewell = {
  title: string;
  question: string;
  /** what the button says */
  action: string;
  /** as in "If you log out now" */
  verb: string;
  isDestructive?: boolean;
  /** what the person may want to do first */
  instead?: AlertButton;
  /** Where the messages are that must leave before; none: everywhere. */
  conversationId?: string;
  end: () => unknown;
};

/** Asks before something after which nothing can be sent any more. What waits leaves first, or is given up knowingly. */
export function useFarewell({ title, question, action, verb, isDestructive, instead, conversationId, end }: Farewell) {
  const { countUnsent, retryPendingMessages } = useMessageService();
  const isRunning = useRef(false);
  const [isSending, setIsSending] = useState(false);

  const unsent = () =>
    countUnsent(conversationId).catch((failure) => {
      log.error('What is still to be sent could not be counted:', failure);
      return 0;
    });

  /** Gives how many messages are left when the line is gone, or has been given time enough. */
  const sendRest = async () => {
    const until = clock.now() + SENDING_MS;
    let left = await unsent();
    setIsSending(left > 0);
    while (left && network.isReachable() && clock.now() < until) {
      await Promise.race([retryPendingMessages(conversationId), wait(until - clock.now())]);
      left = await unsent();
      if (left) await wait(500);
    }
    setIsSending(false);
    return left;
  };

  const losses = (count: number) => `If you ${verb} now, ${count === 1 ? 'it is' : 'they are'} lost.`;

  /** Those who were told that messages are lost aren't asked again. */
  const confirm = async (areLossesKnown: boolean) => {
    // People press again while the last messages leave.
    if (isRunning.current) return;
    isRunning.current = true;
    try {
      const left = await sendRest();
      if (!left || areLossesKnown) return void (await end());
      alerts.show(`${countOf(left)} couldn't be sent`, losses(left), [
        { text: 'Stay', style: 'cancel' },
        { text: action, style: 'destructive', onPress: () => void end() },
      ]);
    } finally {
      isRunning.current = false;
    }
  };

  const ask = async () => {
    const waiting = await unsent();
    const isLost = waiting > 0 && !network.isReachable();
    const notice = isLost
      ? `${countOf(waiting)} can't be sent without a connection. ${losses(waiting)}`
      : `${countOf(waiting)} will be sent first.`;
    alerts.show(title, `${waiting ? `${notice}\n\n` : ''}${question}`, [
      { text: 'Cancel', style: 'cancel' },
      ...(instead ? [instead] : []),
      { text: action, ...(isDestructive && { style: 'destructive' }), onPress: () => void confirm(isLost) },
    ]);
  };

  return { ask, isSending };
}
