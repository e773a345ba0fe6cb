package app.mivra.chatnotifications

/** The conversation whose notification was pressed, until the scripts take it: a press that starts the process starts them too. */
object OpenedChat {
  private var pressed: String? = null
  private var handedOver: String? = null

  @Volatile
  var listener: ((conversationId: String) -> Unit)? = null

  fun press(conversationId: String) {
    synchronized(this) { pressed = conversationId }
    listener?.invoke(conversationId)
  }

  @Synchronized
  fun get(): String? = pressed.also { handedOver = it }

  /** Another one may have been pressed since the last was handed over. */
  @Synchronized
  fun clear() {
    if (pressed == handedOver) pressed = null
  }
}
