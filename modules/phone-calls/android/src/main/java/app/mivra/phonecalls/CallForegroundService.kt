package app.mivra.phonecalls

import android.Manifest
import android.app.Notification
import android.app.NotificationChannel
import android.app.NotificationManager
import android.app.PendingIntent
import android.app.Service
import android.content.Context
import android.content.Intent
import android.content.pm.PackageManager
import android.content.pm.ServiceInfo
import android.os.Build
import android.os.IBinder
import android.os.PowerManager
import android.util.Log
import com.facebook.react.ReactApplication
import com.facebook.react.bridge.Arguments
import com.facebook.react.jstasks.HeadlessJsTaskConfig
import com.facebook.react.jstasks.HeadlessJsTaskContext

private const val CHANNEL = "call"
private const val ID = 4502

/** The app's own notifications have one icon. */
fun iconOf(context: Context) = context.resources.getIdentifier("mivra_notification", "drawable", context.packageName)

/**
 * Keeps a call alive while nobody looks: without the notification Android takes the microphone away, without a task of theirs the scripts'
 * timers stand still, and without the lock the phone falls asleep.
 */
class CallForegroundService : Service() {
  private var lock: PowerManager.WakeLock? = null

  override fun onBind(intent: Intent?): IBinder? = null

  override fun onStartCommand(intent: Intent?, flags: Int, startId: Int): Int {
    val text = state
    if (text == null) stopSelf()
    // Android asks anew whether a service may come to the front, and by now nobody may see the app.
    else if (lock != null) getSystemService(NotificationManager::class.java).notify(ID, notification(text))
    else if (comesToFront(notification(text))) {
      lock = getSystemService(PowerManager::class.java).newWakeLock(PowerManager.PARTIAL_WAKE_LOCK, "mivra:talk").apply { acquire() }
      keepTimersRunning()
    } else stopSelf()
    return START_NOT_STICKY
  }

  override fun onDestroy() {
    lock?.release()
    lock = null
  }

  private fun comesToFront(notification: Notification) = try {
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.R) startForeground(ID, notification, ServiceInfo.FOREGROUND_SERVICE_TYPE_MICROPHONE)
    else startForeground(ID, notification)
    true
  } catch (refused: RuntimeException) {
    waits(refused)
    false
  }

  private fun notification(text: String): Notification {
    val launch = packageManager.getLaunchIntentForPackage(packageName)
    return builder()
      .setSmallIcon(iconOf(this))
      .setCategory(Notification.CATEGORY_CALL)
      .setContentTitle("Mivra")
      .setContentText(text)
      .setContentIntent(launch?.let { PendingIntent.getActivity(this, 0, it, PendingIntent.FLAG_IMMUTABLE) })
      .setOngoing(true)
      .build()
  }

  @Suppress("DEPRECATION")
  private fun builder(): Notification.Builder {
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O) return Notification.Builder(this)
    val channel = NotificationChannel(CHANNEL, "Calls", NotificationManager.IMPORTANCE_LOW)
    getSystemService(NotificationManager::class.java).createNotificationChannel(channel)
    return Notification.Builder(this, CHANNEL)
  }

  /** The scripts end the task with the call. */
  private fun keepTimersRunning() {
    val scripts = (application as ReactApplication).reactHost?.currentReactContext ?: return
    HeadlessJsTaskContext.getInstance(scripts).startTask(HeadlessJsTaskConfig("CallTask", Arguments.createMap(), 0, true))
  }

  companion object {
    /** What the notification says; nothing without a call. */
    @Volatile
    private var state: String? = null

    fun say(context: Context, text: String) {
      state = text
      start(context)
    }

    /** Also whenever the app comes to the front: before, Android may have refused, or the person not yet allowed the microphone. */
    fun start(context: Context) {
      if (state == null || context.checkSelfPermission(Manifest.permission.RECORD_AUDIO) != PackageManager.PERMISSION_GRANTED) return
      try {
        // Not as a foreground service, which Android ends the app for when it is stopped before it has shown its notification.
        context.startService(Intent(context, CallForegroundService::class.java))
      } catch (refused: IllegalStateException) {
        waits(refused)
      }
    }

    fun end(context: Context) {
      state = null
      context.stopService(Intent(context, CallForegroundService::class.java))
    }

    private fun waits(refused: Exception) = Log.w("Mivra", "The call is kept alive once somebody sees the app: ${refused.message}")
  }
}
