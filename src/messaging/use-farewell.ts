import { useRef, useState } from 'react';
import { countOf } from '@/chat/formats';
import { useDatabase } from '@/data/use-database';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';
import { alerts } from '@/platform/system/alerts';
import type { AlertButton } from '@/platform/system/alerts.types';
import { countUntold } from '@/sync/sync-connector';
import { useMessageService } from './use-message-service';

/** so long the last messages may take */
const SENDING_MS = 20_000;

/** Messages, and what the person did to their chats. */
type Unsent = { messages: number; changes: number };
const NOTHING: Unsent = { messages: 0, changes: 0 };
const sumOf = ({ messages, changes }: Unsent) => messages + changes;
const wordsFor = ({ messages, changes }: Unsent) =>
  [messages && countOf(messages, 'message'), changes && countOf(changes, 'change')].filter(Boolean).join(' and ');

type Question = {
  question: string;
  /** what the person may want to do first */
  instead?: AlertButton;
};

type Farewell = {
  title: string;
  question: string | (() => Promise<Question>);
  /** what the button says */
  action: string;
  /** as in "If you log out now" */
  verb: string;
  isDestructive?: boolean;
  /** Where the messages are that must leave before; none: everywhere. */
  conversationId?: string;
  /** The person's other devices hear of what was deleted on this one all the same. */
  keepsDeletions?: boolean;
  end: () => unknown;
};

/** Asks before something after which nothing can be sent any more. What waits leaves first, or is given up knowingly. */
export function useFarewell({ title, question, action, verb, isDestructive, conversationId, keepsDeletions, end }: Farewell) {
  const { countUnsent, retryPendingMessages } = useMessageService();
  const { powerSync } = useDatabase();
  const isAsking = useRef(false);
  const isRunning = useRef(false);
  const [isSending, setIsSending] = useState(false);

  const unsent = async (): Promise<Unsent> => {
    try {
      // Together: each of them waits while something long has the database.
      const [messages, changes] = await Promise.all([
        countUnsent(conversationId, keepsDeletions),
        conversationId || !powerSync ? 0 : countUntold(powerSync),
      ]);
      return { messages, changes };
    } catch (failure) {
      log.error('What is still to be sent could not be counted:', failure);
      return NOTHING;
    }
  };

  /** Gives what is left when the line is gone, or has been given time enough. */
  const sendRest = async () => {
    const until = clock.now() + SENDING_MS;
    let left = await unsent();
    setIsSending(sumOf(left) > 0);
    while (sumOf(left) && network.isReachable() && clock.now() < until) {
      await Promise.race([retryPendingMessages(conversationId), wait(until - clock.now())]);
      left = await unsent();
      if (sumOf(left)) await wait(500);
    }
    setIsSending(false);
    return left;
  };

  const losses = (left: Unsent) => `If you ${verb} now, ${sumOf(left) === 1 ? 'it is' : 'they are'} lost.`;

  /** Those who were told that messages are lost aren't asked again. */
  const confirm = async (areLossesKnown: boolean) => {
    // People press again while the last messages leave.
    if (isRunning.current) return;
    isRunning.current = true;
    try {
      const left = await sendRest();
      if (!sumOf(left) || areLossesKnown) return void (await end());
      alerts.show(`${wordsFor(left)} couldn't be sent`, losses(left), [
        { text: 'Stay', style: 'cancel' },
        { text: action, style: 'destructive', onPress: () => void end() },
      ]);
    } finally {
      isRunning.current = false;
    }
  };

  const ask = async () => {
    if (isAsking.current) return;
    isAsking.current = true;
    await putQuestion().finally(() => {
      isAsking.current = false;
    });
  };

  const putQuestion = async () => {
    const [waiting, { question: words, instead }] = await Promise.all([
      unsent(),
      typeof question === 'string' ? { question, instead: undefined } : question(),
    ]);
    const isLost = sumOf(waiting) > 0 && !network.isReachable();
    const notice = isLost
      ? `${wordsFor(waiting)} can't be sent without a connection. ${losses(waiting)}`
      : `${wordsFor(waiting)} will be sent first.`;
    alerts.show(title, `${sumOf(waiting) ? `${notice}\n\n` : ''}${words}`, [
      { text: 'Cancel', style: 'cancel' },
      ...(instead ? [instead] : []),
      { text: action, ...(isDestructive && { style: 'destructive' }), onPress: () => void confirm(isLost) },
    ]);
  };

  return { ask, isSending };
}
