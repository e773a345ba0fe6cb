package app.mivra.phonecalls

import android.app.Activity
import android.content.BroadcastReceiver
import android.content.Context
import android.content.Intent
import android.os.Bundle

private fun take(context: Context, intent: Intent) {
  val event = intent.getStringExtra(EXTRA_EVENT) ?: return
  val call = intent.getStringExtra(EXTRA_CALL) ?: return
  // Whoever only looks at the call hears it go on: the notification rings until the app does.
  if (event != CallEvents.OPENED) RingingNotification.hide(context)
  CallEvents.tell(event, call)
}

/** The call is told before the app comes to the front, so that its first picture is the call. */
class CallActivity : Activity() {
  override fun onCreate(state: Bundle?) {
    super.onCreate(state)
    LockScreen.cover()
    take(this, intent)
    packageManager.getLaunchIntentForPackage(packageName)?.let {
      startActivity(it.addFlags(Intent.FLAG_ACTIVITY_NEW_TASK or Intent.FLAG_ACTIVITY_SINGLE_TOP))
    }
    finish()
  }
}

class DeclineReceiver : BroadcastReceiver() {
  override fun onReceive(context: Context, intent: Intent) = take(context, intent)
}
