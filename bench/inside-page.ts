import type { Page } from 'playwright';

/** As much of the database as the measurements need. */
export type Batches = {
  executeBatch(sql: string, rows: unknown[][]): Promise<unknown>;
  getAll(sql: string): Promise<Record<string, unknown>[]>;
};

type Message = { id: string; createdAt: string; [field: string]: unknown };
/** As much of the chat store. */
export type Store = {
  getState(): {
    messages: Record<string, Message[] | undefined>;
    messageSearchResults: { id: string }[] | null;
    messageSearchIndex: number;
    setMessages(conversationId: string, messages: Message[] | ((window: Message[]) => Message[])): void;
  };
};

type Run<Held, Input, Result> = (held: Held, input: Input) => Promise<Result>;

/** Runs with what the app on the page holds, past its own screens. The function is sent to the page, so it uses nothing else. */
const withHeld =
  <Held>(isIt: (value: never) => unknown) =>
  async <Input, Result>(page: Page, run: Run<Held, Input, Result>, input: Input) => {
    const source = `async (input) => (${run})((${find})(${isIt}), input)`;
    return (await page.evaluate(`(${source})(${JSON.stringify(input)})`)) as Result;
  };

// The exported build names no modules, but React's tree leads to every provider's value.
const find = `(isIt) => {
  const root = document.getElementById('root');
  const open = [root[Object.keys(root).find((key) => key.startsWith('__reactContainer'))]];
  for (let node = open.pop(); node; node = open.pop()) {
    const value = node.memoizedProps?.value;
    if (value && isIt(value)) return value;
    if (node.sibling) open.push(node.sibling);
    if (node.child) open.push(node.child);
  }
  throw new Error('The page holds nothing of the kind: ' + isIt);
}`;

export const inDatabase = withHeld<Batches>((value: Partial<Batches>) => value.executeBatch);
export const inStore = withHeld<Store>((value: Partial<Store>) => value.getState?.().messages);
