package app.mivra.phonecalls

import android.app.Activity
import android.content.Context
import android.content.Intent
import android.os.Build
import android.os.Bundle
import expo.modules.core.interfaces.Package
import expo.modules.core.interfaces.ReactActivityLifecycleListener

/** Only a call brings the app over the lock screen, and only for as long as it lasts: chats stay behind the lock. */
fun Activity.liesOverLockScreen(isOver: Boolean) {
  if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O_MR1) return
  setShowWhenLocked(isOver)
  setTurnScreenOn(isOver)
}

class PhoneCallsPackage : Package {
  override fun createReactActivityLifecycleListeners(activityContext: Context): List<ReactActivityLifecycleListener> =
    listOf(object : ReactActivityLifecycleListener {
      private fun look(activity: Activity?, intent: Intent?) {
        if (intent?.getBooleanExtra(EXTRA_EVENT, false) == true) activity?.liesOverLockScreen(true)
      }

      override fun onCreate(activity: Activity?, state: Bundle?) = look(activity, activity?.intent)

      override fun onNewIntent(intent: Intent?): Boolean {
        look(activityContext as? Activity, intent)
        return false
      }
    })
}
