package app.mivra.phonecalls

import android.app.Activity
import android.app.KeyguardManager
import android.os.Build
import android.view.WindowManager
import androidx.fragment.app.DialogFragment
import androidx.fragment.app.FragmentActivity
import java.lang.ref.WeakReference

/** Under this name React Native shows its alerts. */
private const val QUESTION = "com.facebook.catalyst.react.dialog.DialogModule"

/** Only a call brings the app over the lock screen, and only for as long as it lasts: chats stay behind the lock. */
object LockScreen {
  /** No part of the intent that opens the app: Android hands that one over again whenever it brings the app back. */
  @Volatile
  var isCovered = false
    private set

  /** A window that was open when the phone was locked is only shown again, and told nothing. */
  @Volatile
  private var curtain = WeakReference<Curtain>(null)

  fun cover() = set(true)

  fun leave() = set(false)

  private fun set(next: Boolean) {
    isCovered = next
    curtain.get()?.let { it.activity.runOnUiThread { place(it) } }
  }

  fun follow(activity: Activity) {
    val hung = Curtain(activity)
    curtain = WeakReference(hung)
    place(hung)
  }

  private fun place(curtain: Curtain) {
    val activity = curtain.activity
    curtain.follow()
    if (isCovered && activity.getSystemService(KeyguardManager::class.java).isKeyguardLocked) closeQuestion(activity)
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O_MR1) {
      activity.setShowWhenLocked(isCovered)
      activity.setTurnScreenOn(isCovered)
      return
    }
    @Suppress("DEPRECATION")
    val flags = WindowManager.LayoutParams.FLAG_SHOW_WHEN_LOCKED or WindowManager.LayoutParams.FLAG_TURN_SCREEN_ON
    if (isCovered) activity.window.addFlags(flags) else activity.window.clearFlags(flags)
  }

  /** It has a window of its own, above the call and its black: whoever holds the phone could read and answer it. */
  private fun closeQuestion(activity: Activity) {
    val question = (activity as? FragmentActivity)?.supportFragmentManager?.findFragmentByTag(QUESTION)
    (question as? DialogFragment)?.dismissAllowingStateLoss()
  }
}
