package app.mivra.phonecalls

import android.app.Activity
import android.content.Intent
import android.os.Bundle

const val ANSWER = "app.mivra.phonecalls.ANSWER"
const val OPEN = "app.mivra.phonecalls.OPEN"
const val EXTRA_CALL = "app.mivra.phonecalls.call"

/** The call is told before the app comes to the front, so that its first picture is the call. */
class CallActivity : Activity() {
  override fun onCreate(state: Bundle?) {
    super.onCreate(state)
    intent.getStringExtra(EXTRA_CALL)?.let(::take)
    packageManager.getLaunchIntentForPackage(packageName)?.let {
      // For who opens the app as a launcher does, Android first shows the last picture that it has of it: maybe a chat.
      it.setAction(intent.action).putExtra(EXTRA_CALL, true)
      startActivity(it.addFlags(Intent.FLAG_ACTIVITY_NEW_TASK or Intent.FLAG_ACTIVITY_SINGLE_TOP))
    }
    finish()
  }

  private fun take(call: String) {
    LockScreen.cover()
    // Whoever only looks at the call hears it go on: the notification rings until the app does.
    if (intent.action == OPEN) return PendingCalls.open(call)
    RingingNotification.hide(this)
    PendingCalls.answer(call)
  }
}
