import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';

/** The message can't leave as it is: its writer has to decide. Whatever else goes wrong on the way is followed by a retry. */
export class SendFailure extends Error {
  override readonly name = 'SendFailure';
}

/** People see what became of a message by its mark; the reason is for the log. */
export const serviceNotice = (text: string) => log.error(`Toast: ${text}`);

/** For what no mark shows: the person may have left the conversation long ago. */
export function tellPerson(text: string) {
  serviceNotice(text);
  events.emit('toast', text);
}
