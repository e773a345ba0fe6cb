package app.mivra.phonecalls

/** Waits in memory until the scripts take it: a tap that starts the process starts them too. */
class Pending {
  private var call: String? = null
  private var handedOver: String? = null

  @Synchronized
  fun keep(next: String) {
    call = next
  }

  @Synchronized
  fun get(): String? = call.also { handedOver = it }

  /** Another one may have come since the last was handed over. */
  @Synchronized
  fun clear() {
    if (call == handedOver) call = null
  }
}

/** What somebody did with a ringing call outside the app's own screens. Each call is a JSON text. */
object PendingCalls {
  val answered = Pending()
  val opened = Pending()

  @Volatile
  var listener: ((event: String, call: String) -> Unit)? = null

  fun answer(call: String) {
    answered.keep(call)
    listener?.invoke("CallAnswered", call)
  }

  fun open(call: String) {
    opened.keep(call)
    listener?.invoke("IncomingCallFromLockScreen", call)
  }
}
