import type { Page } from 'playwright';

/** Runs with what the app on the page holds: its database, past its own screens. The function is sent to the page, so it uses nothing else. */
export async function inDatabase<Input, Result>(page: Page, run: (database: Batches, input: Input) => Promise<Result>, input: Input) {
  const source = `(input) => (${findDatabase})().then((database) => (${run})(database, input))`;
  return (await page.evaluate(`(${source})(${JSON.stringify(input)})`)) as Result;
}

/** As much of the database as the measurements need. */
export type Batches = { executeBatch(sql: string, rows: unknown[][]): Promise<unknown> };

// The exported build names no modules, but React's tree leads to every provider's value.
const findDatabase = `async () => {
  const root = document.getElementById('root');
  const open = [root[Object.keys(root).find((key) => key.startsWith('__reactContainer'))]];
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.memoizedProps?.value?.executeBatch) return node.memoizedProps.value;
    if (node.sibling) open.push(node.sibling);
    if (node.child) open.push(node.child);
  }
  throw new Error('The page has no database.');
}`;
