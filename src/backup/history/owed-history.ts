import { lastPerson } from '@/api/session/last-person';
import { isGuest, type UserData } from '@/chat/user-data';
import { device } from '@/platform/app/device';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { keyValue } from '@/platform/storage/key-value';
import { joinTabs } from '@/platform/tabs/tab-channel';
import { nameMark } from '../name-mark';

const keyOf = (userId: string) => `@mivra_history_owed_${userId}`;

/** 'sought' until somebody has looked for a backup, 'found' where there is one, 'left' when the person goes on without it. */
type State = 'sought' | 'found' | 'left';
export type OwedHistory = { state: State /** when the person came to this device */; since: string };

const write = (userId: string, owed: OwedHistory) => keyValue.write(keyOf(userId), JSON.stringify(owed));

/** Windows hear of each other's restores before they can read what has been written down with it. */
let isBack = false;
const tabs = joinTabs('history', () => noteSettled());

function noteSettled() {
  isBack = true;
  events.emit('historySettled', undefined);
}

export async function owedHistory(userId: string): Promise<OwedHistory | null> {
  if (isBack) return null;
  return JSON.parse((await keyValue.read(keyOf(userId))) ?? 'null');
}

const newHere = (userId: string) => `@mivra_new_here_${userId}`;

/** Written down when somebody comes to a device that has none of their messages. */
export async function oweHistory(user: UserData) {
  if (!isGuest(user)) await owe(user._id);
}

/** The same for somebody who has been here before: the browser may have dropped the database, or it was damaged. */
export async function oweLostHistory(userId: string) {
  const last = await lastPerson();
  const owed = await owedHistory(userId);
  // Whoever went on without an earlier history has lost another one since.
  if (last?.id === userId && !last.isGuest && (!owed || owed.state === 'left')) await owe(userId);
}

async function owe(userId: string) {
  isBack = false;
  await keyValue.write(newHere(userId), 'yes');
  await write(userId, { state: 'sought', since: clock.iso() });
}

/**
 * This device in the names of its backups. While it lacks its history it counts as another one, or what little it has now would pass for all
 * that it had before.
 */
export async function deviceMark(userId: string) {
  const owed = await owedHistory(userId);
  return nameMark((await device.uniqueId()) + (owed?.since ?? ''));
}

/** Whether somebody has yet to note what was said before the person came. */
export const isNewHere = async (userId: string) => (await keyValue.read(newHere(userId))) !== null;
export const settleIn = (userId: string) => keyValue.remove(newHere(userId));

export async function noteHistory(userId: string, state: State) {
  const owed = await owedHistory(userId);
  if (owed) await write(userId, { ...owed, state });
}

/** All that the backups hold is back, or there is none. */
export async function settleHistory(userId: string) {
  await keyValue.remove(keyOf(userId));
  noteSettled();
  tabs.tell(undefined);
}

/** Until the history is back, no automatic backup is made: a nearly empty one would count as the newest. */
export async function isHistoryOwed(userId: string) {
  const owed = await owedHistory(userId);
  return owed !== null && owed.state !== 'left';
}
