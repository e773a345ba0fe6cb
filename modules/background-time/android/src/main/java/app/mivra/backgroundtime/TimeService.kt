package app.mivra.backgroundtime

import android.content.Intent
import com.facebook.react.HeadlessJsTaskService
import com.facebook.react.bridge.Arguments
import com.facebook.react.jstasks.HeadlessJsTaskConfig

/** About as long as Android lets a service run whose app nobody sees. */
const val LONGEST_MS = 60_000L

/** Out of sight the scripts' timers stand still but for a task of theirs. They end it themselves. */
class TimeService : HeadlessJsTaskService() {
  override fun onStartCommand(intent: Intent?, flags: Int, startId: Int): Int {
    super.onStartCommand(intent, flags, startId)
    return START_NOT_STICKY
  }

  override fun getTaskConfig(intent: Intent?) = HeadlessJsTaskConfig("BackgroundTime", Arguments.createMap(), LONGEST_MS, true)
}
