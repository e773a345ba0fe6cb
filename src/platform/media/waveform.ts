const QUIETEST_DB = -60;

/** From 0 to 1, of decibels below the loudest. */
export const levelOf = (decibels = QUIETEST_DB) => 1 - Math.max(QUIETEST_DB, Math.min(0, decibels)) / QUIETEST_DB;

const SAMPLES = 50;
const loudestOf = (levels: number[]) => levels.reduce((loudest, level) => Math.max(loudest, level), 0);

/** Thins what was measured to a few samples, each the loudest of its part; the loudest of all is 1. */
export function waveformOf(levels: number[]): number[] {
  const loudest = loudestOf(levels);
  if (!loudest) return [];
  const count = Math.min(SAMPLES, levels.length);
  const start = (at: number) => Math.floor((at * levels.length) / count);
  return Array.from({ length: count }, (_, at) => Math.round((loudestOf(levels.slice(start(at), start(at + 1))) / loudest) * 100) / 100);
}
