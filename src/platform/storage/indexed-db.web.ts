export const done = <Result>(request: IDBRequest<Result>) =>
  new Promise<Result>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

/** Uses several stores in one step: what is written counts from its end on, or never. */
export async function inOneStep<Names extends string[], Result>(
  database: IDBDatabase,
  names: [...Names],
  mode: IDBTransactionMode,
  use: (...stores: { [At in keyof Names]: IDBObjectStore }) => Promise<Result>,
): Promise<Result> {
  const transaction = database.transaction(names, mode);
  const ended = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error('The browser gave up on the storage transaction.'));
  });
  const stores = names.map((name) => transaction.objectStore(name)) as { [At in keyof Names]: IDBObjectStore };
  const [result] = await Promise.all([use(...stores), ended]);
  return result;
}
