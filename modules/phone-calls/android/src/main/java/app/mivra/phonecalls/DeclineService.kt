package app.mivra.phonecalls

import android.content.Intent
import com.facebook.react.HeadlessJsTaskService
import com.facebook.react.bridge.Arguments
import com.facebook.react.jstasks.HeadlessJsTaskConfig

private const val TELLS_WITHIN_MS = 20_000L

/** The caller is to know at once, also when the app has ended since it rang: this starts its scripts, and no window. */
class DeclineService : HeadlessJsTaskService() {
  override fun onStartCommand(intent: Intent?, flags: Int, startId: Int): Int {
    RingingNotification.hide(this)
    super.onStartCommand(intent, flags, startId)
    // Android would decline once more when it has ended the app in the middle.
    return START_NOT_STICKY
  }

  override fun getTaskConfig(intent: Intent?): HeadlessJsTaskConfig? {
    val call = intent?.getStringExtra(EXTRA_CALL) ?: return null
    return HeadlessJsTaskConfig("CallDeclined", Arguments.makeNativeMap(fieldsOf(call)), TELLS_WITHIN_MS, true)
  }
}
