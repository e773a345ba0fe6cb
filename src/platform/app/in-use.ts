import { clock } from '../basics/clock';
import { appState } from './app-state';
import type { AppStateName } from './app-state.types';
import { backgroundTime } from './background-time';

/** A short look at something else doesn't count. */
const AWAY_MS = 15_000;
/** Lines take a moment to close. */
const CLOSING_MS = 1000;

const tasks = new Set<object>();
const followers = new Set<() => void>();

const tell = () => {
  for (const settle of [...followers]) settle();
};

/** A phone runs on until the lines are closed, or the server would take its person for present. */
let rest = () => {};
appState.onChange((app) => {
  rest();
  rest = app === 'background' ? backgroundTime.take() : () => {};
});
const restSoon = () => {
  const end = rest;
  setTimeout(() => !tasks.size && end(), CLOSING_MS);
};

/** Until the returned function is called the app counts as in use, also when nobody looks at it or a push has only woken it. */
export function stayInUse(): () => void {
  const task = {};
  tasks.add(task);
  tell();
  return () => {
    if (tasks.delete(task)) tell();
  };
}

/** Tells whether the app is in use, for what is open only as long. Gives back the function that ends the telling. */
export function followUse(enter: (app: AppStateName) => void): () => void {
  let isAway = appState.current() === 'background';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let leftAt = 0;
  const stay = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  /** Out of sight it depends on what is under way. */
  const settle = () => {
    if (timer || appState.current() !== 'background' || isAway === !tasks.size) return;
    isAway = !tasks.size;
    enter(isAway ? 'background' : 'active');
    if (isAway) restSoon();
  };
  const stop = appState.onChange((app) => {
    // The phone may have slept through the timer: what was open then is dead, and nobody may have noticed.
    if (timer && app !== 'background' && !tasks.size && clock.now() - leftAt >= AWAY_MS) enter('background');
    stay();
    if (app === 'background') {
      leftAt = clock.now();
      timer = setTimeout(() => {
        stay();
        settle();
      }, AWAY_MS);
    } else {
      isAway = false;
      enter(app);
    }
  });
  followers.add(settle);
  settle();
  return () => {
    followers.delete(settle);
    stop();
    stay();
  };
}
