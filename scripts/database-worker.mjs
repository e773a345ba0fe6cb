/**
 * Added to the database's file system in browsers. There a write that finds no room breaks all that follow it, reading too, until the last
 * window is closed. SQLite goes on by itself once it is told of the failure and finds the file as it was before.
 */
export function survivesFullDisk(FileSystem, Context) {
  const [FULL, MAIN_DATABASE, SHARED_LOCK] = [13, 0x100, 1];
  const { proxyStoreOrIndex, sync } = Context.prototype;
  const { jSync } = FileSystem.prototype;

  Context.prototype.proxyStoreOrIndex = function (store) {
    this.transaction = store.transaction;
    return proxyStoreOrIndex.call(this, store);
  };
  Context.prototype.sync = async function (isDurable) {
    try {
      await sync.call(this, isDurable);
    } catch (failure) {
      // Whatever is asked next begins anew, instead of waiting for what has failed.
      this.reset();
      throw this.transaction?.error ?? failure;
    }
  };

  FileSystem.prototype.jSync = async function (fileId, flags) {
    const outcome = await jSync.call(this, fileId, flags);
    if (!outcome) return outcome;
    const file = this.mapIdToFile.get(fileId);
    if (file.flags & MAIN_DATABASE) {
      Object.assign(file, { rollback: null, needsMetadataSync: false });
      file.changedPages.clear();
      // Reads how the file stood, and removes what has been written since.
      await this.jLock(fileId, SHARED_LOCK).catch((failure) => console.error('The database could not go back:', failure));
    }
    return this.lastError?.name === 'QuotaExceededError' ? FULL : outcome;
  };
}
