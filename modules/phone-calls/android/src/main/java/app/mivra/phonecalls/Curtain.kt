package app.mivra.phonecalls

import android.app.Activity
import android.app.KeyguardManager
import android.graphics.Color
import android.view.View
import android.view.ViewGroup
import android.view.ViewGroup.LayoutParams.MATCH_PARENT
import android.view.ViewTreeObserver
import com.facebook.react.uimanager.util.ReactFindViewUtil

/** What the scripts call the ground of a call, while nothing shines through it. */
private const val CALL = "call"
private const val LOOKS_AGAIN_MS = 200L

/** Black above the app while it lies over the lock screen without a call: until the scripts have drawn it, and from its end on. */
class Curtain(val activity: Activity) : View(activity), ViewTreeObserver.OnPreDrawListener {
  /** Longer than the app may lie there: the system draws it for a while after it has been told to put it away. */
  private var isNeeded = false
  private val keyguard = activity.getSystemService(KeyguardManager::class.java)
  private val lookAgain = Runnable { invalidate() }

  init {
    setBackgroundColor(Color.BLACK)
    // Nobody presses what they can't see.
    isClickable = true
    visibility = INVISIBLE
    (activity.window.decorView as ViewGroup).addView(this, ViewGroup.LayoutParams(MATCH_PARENT, MATCH_PARENT))
    viewTreeObserver.addOnPreDrawListener(this)
  }

  fun follow() {
    isNeeded = LockScreen.isCovered || (isNeeded && windowVisibility == VISIBLE)
  }

  override fun onWindowVisibilityChanged(visibility: Int) {
    super.onWindowVisibilityChanged(visibility)
    follow()
  }

  /** No picture is shown before this has seen it. */
  override fun onPreDraw(): Boolean {
    val isLocked = isNeeded && keyguard.isKeyguardLocked
    if (!isLocked) isNeeded = LockScreen.isCovered
    val next = if (isLocked && ReactFindViewUtil.findView(rootView, CALL) == null) VISIBLE else INVISIBLE
    removeCallbacks(lookAgain)
    // Nothing may be drawn when somebody unlocks the phone.
    if (next == VISIBLE) postDelayed(lookAgain, LOOKS_AGAIN_MS)
    if (next == visibility) return true
    visibility = next
    return false
  }
}
