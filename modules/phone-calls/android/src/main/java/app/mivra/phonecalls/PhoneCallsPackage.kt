package app.mivra.phonecalls

import android.app.Activity
import android.content.Context
import android.content.Intent
import android.os.Build
import android.os.Bundle
import expo.modules.core.interfaces.Package
import expo.modules.core.interfaces.ReactActivityLifecycleListener

/** Only a call brings the app over the lock screen, and only for as long as it lasts: chats stay behind the lock. */
object LockScreen {
  /** No part of the intent that opens the app: Android hands that one over again whenever it brings the app back. */
  @Volatile
  private var isCovered = false

  fun cover() {
    isCovered = true
  }

  fun leave(activity: Activity?) {
    isCovered = false
    activity?.runOnUiThread { place(activity) }
  }

  fun place(activity: Activity?) {
    if (activity == null || Build.VERSION.SDK_INT < Build.VERSION_CODES.O_MR1) return
    activity.setShowWhenLocked(isCovered)
    activity.setTurnScreenOn(isCovered)
  }
}

class PhoneCallsPackage : Package {
  override fun createReactActivityLifecycleListeners(activityContext: Context): List<ReactActivityLifecycleListener> =
    listOf(object : ReactActivityLifecycleListener {
      override fun onCreate(activity: Activity?, state: Bundle?) = LockScreen.place(activity)

      override fun onNewIntent(intent: Intent?): Boolean {
        LockScreen.place(activityContext as? Activity)
        return false
      }
    })
}
