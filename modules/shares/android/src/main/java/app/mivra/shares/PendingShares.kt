package app.mivra.shares

/** What other apps have shared, until the scripts take it: a share that starts the process starts them too. */
object PendingShares {
  private val payloads = mutableListOf<String>()
  private var handedOver = 0

  @Volatile
  var listener: (() -> Unit)? = null

  fun add(payload: String) {
    synchronized(this) { payloads.add(payload) }
    listener?.invoke()
  }

  @Synchronized
  fun get(): List<String> = payloads.toList().also { handedOver = it.size }

  /** Another one may have come since the last were handed over. */
  @Synchronized
  fun clear() {
    payloads.subList(0, handedOver).clear()
    handedOver = 0
  }
}
