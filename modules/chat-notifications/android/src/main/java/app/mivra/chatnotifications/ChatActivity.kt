package app.mivra.chatnotifications

import android.app.Activity
import android.os.Bundle

/** What a pressed notification opens: Android lets nothing but a window open another. */
class ChatActivity : Activity() {
  override fun onCreate(state: Bundle?) {
    super.onCreate(state)
    intent.data?.schemeSpecificPart?.let(OpenedChat::press)
    packageManager.getLaunchIntentForPackage(packageName)?.let(::startActivity)
    finish()
  }
}
