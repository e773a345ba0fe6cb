import { appState } from './app-state';
import type { AppStateName } from './app-state.types';

/** A short look at something else doesn't count. */
const AWAY_MS = 15_000;

const tasks = new Set<object>();
const leaving = new Set<() => void>();

/** Until the returned function is called the app counts as in use, also when the person has turned to something else. */
export function stayInUse(): () => void {
  const task = {};
  tasks.add(task);
  return () => {
    if (tasks.delete(task) && !tasks.size) for (const leave of [...leaving]) leave();
  };
}

/** Tells whether the app is in use, for what is open only as long. Gives back the function that ends the telling. */
export function followUse(enter: (app: AppStateName) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const leave = () => {
    if (tasks.size) return void leaving.add(leave);
    leaving.delete(leave);
    enter('background');
  };
  const stay = () => {
    clearTimeout(timer);
    leaving.delete(leave);
  };
  const stop = appState.onChange((app) => {
    stay();
    if (app === 'background') timer = setTimeout(leave, AWAY_MS);
    else enter(app);
  });
  return () => {
    stop();
    stay();
  };
}
