/**
 * Added to the database's file system in browsers. There a write that finds no room breaks all that follow it, reading too, until the last
 * window is closed; and on a disk without a single free byte the browser itself closes the database. SQLite goes on by itself once it is
 * told of the failure and finds the file as it was before.
 */
export function survivesFullDisk(FileSystem, Context) {
  const [FULL, MAIN_DATABASE, SHARED_LOCK] = [13, 0x100, 1];
  /** what begins a transaction, with SQLite's code for its failure */
  const beginnings = { jAccess: 3338, jLock: 3850, jRead: 266 };
  const isForRoom = (failure) => failure?.name === 'QuotaExceededError';
  const connections = new Map();
  const { create } = Context;
  const { proxyStoreOrIndex } = Context.prototype;
  const { jLock, jSync } = FileSystem.prototype;

  Context.prototype.proxyStoreOrIndex = function (store) {
    this.transaction = store.transaction;
    return proxyStoreOrIndex.call(this, store);
  };
  Context.create = async (name) => {
    let context = await create(name);
    const connection = {
      q: (...request) => context.q(...request),
      sync: (isDurable) =>
        context.sync(isDurable).catch((failure) => {
          // Whatever is asked next begins anew, instead of waiting for what has failed.
          context.reset();
          throw context.transaction?.error ?? failure;
        }),
      reset: () => context.reset(),
      close: () => context.close(),
      async reopen() {
        context.close();
        context = await create(name);
      },
    };
    connections.set(name, connection);
    return connection;
  };

  /** Reads how the file stood, and removes what has been written since. */
  async function goBack(fileSystem, fileId) {
    const file = fileSystem.mapIdToFile.get(fileId);
    const connection = connections.get(fileSystem.name);
    Object.assign(file, { rollback: null, needsMetadataSync: false });
    file.changedPages.clear();
    fileSystem.unsure = fileId;
    fileSystem.isFull = false;
    for (const isClosed of [false, true]) {
      try {
        if (isClosed) await connection.reopen();
        connection.reset();
        await jLock.call(fileSystem, fileId, SHARED_LOCK);
        fileSystem.unsure = undefined;
        return;
      } catch (failure) {
        console.warn('The database can’t go back yet:', failure);
        fileSystem.isFull = isForRoom(failure);
      }
    }
  }

  for (const [name, code] of Object.entries(beginnings)) {
    const begin = FileSystem.prototype[name];
    FileSystem.prototype[name] = async function (...request) {
      // What is being written ends first, in `jSync`.
      if (this.unsure !== undefined && !this.mapIdToFile.get(this.unsure).rollback) await goBack(this, this.unsure);
      if (this.unsure === undefined) return begin.apply(this, request);
      return this.isFull ? FULL : code;
    };
  }
  FileSystem.prototype.jSync = async function (fileId, flags) {
    const outcome = await jSync.call(this, fileId, flags);
    if (!outcome) return outcome;
    const isFull = isForRoom(this.lastError);
    if (this.mapIdToFile.get(fileId).flags & MAIN_DATABASE) await goBack(this, fileId);
    return isFull || this.isFull ? FULL : outcome;
  };
}

/** Pages wait for this lock, which the thread that they share holds as long as it lives. */
export function tellsOfItsEnd() {
  if ('SharedWorkerGlobalScope' in globalThis) void navigator.locks.request('mivra:database thread', () => new Promise(() => {}));
}
