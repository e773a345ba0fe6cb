package app.mivra.phonecalls

/** What somebody did with a call, for the app's scripts. It waits in memory until they listen: a tap that starts the process starts them too. */
object CallEvents {
  const val ANSWERED = "CallAnswered"
  const val DECLINED = "CallDeclined"
  const val OPENED = "IncomingCallFromLockScreen"

  private val earlier = mutableListOf<Map<String, String>>()
  private var listener: ((name: String, call: String) -> Unit)? = null

  @Synchronized
  fun listen(next: ((name: String, call: String) -> Unit)?) {
    listener = next
  }

  @Synchronized
  fun tell(name: String, call: String) {
    listener?.invoke(name, call) ?: earlier.add(mapOf("name" to name, "call" to call))
  }

  @Synchronized
  fun takeEarlier(): List<Map<String, String>> = earlier.toList().also { earlier.clear() }
}
