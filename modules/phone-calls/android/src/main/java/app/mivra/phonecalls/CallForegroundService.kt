package app.mivra.phonecalls

import android.Manifest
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
import androidx.core.app.NotificationCompat
import androidx.core.app.ServiceCompat
import androidx.core.content.ContextCompat

private const val CHANNEL = "call"
private const val ID = 4502

/** Android takes the microphone away from an app that nobody looks at, unless a notification says that a call is under way. */
class CallForegroundService : Service() {
  override fun onBind(intent: Intent?): IBinder? = null

  override fun onStartCommand(intent: Intent?, flags: Int, startId: Int): Int {
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) {
      val channel = NotificationChannel(CHANNEL, "Calls", NotificationManager.IMPORTANCE_LOW)
      getSystemService(NotificationManager::class.java).createNotificationChannel(channel)
    }
    val launch = packageManager.getLaunchIntentForPackage(packageName)
    val notification = NotificationCompat.Builder(this, CHANNEL)
      .setSmallIcon(applicationInfo.icon)
      .setCategory(NotificationCompat.CATEGORY_CALL)
      .setContentTitle("Mivra")
      .setContentText(state)
      .setContentIntent(launch?.let { PendingIntent.getActivity(this, 0, it, PendingIntent.FLAG_IMMUTABLE) })
      .setOngoing(true)
      .build()
    val type = if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.R) ServiceInfo.FOREGROUND_SERVICE_TYPE_MICROPHONE else 0
    ServiceCompat.startForeground(this, ID, notification, type)
    isRunning = true
    // The call ended while the service was starting.
    if (state == null) stopSelf()
    return START_NOT_STICKY
  }

  override fun onDestroy() {
    isRunning = false
  }

  companion object {
    private var state: String? = null
    private var isRunning = false

    fun say(context: Context, text: String) {
      // Whoever forbids the microphone has none to keep, and Android 14 ends an app that says it uses one.
      if (ContextCompat.checkSelfPermission(context, Manifest.permission.RECORD_AUDIO) != PackageManager.PERMISSION_GRANTED) return
      state = text
      ContextCompat.startForegroundService(context, Intent(context, CallForegroundService::class.java))
    }

    /** Android ends an app whose service is stopped before it has shown its notification. */
    fun end(context: Context) {
      state = null
      if (isRunning) context.stopService(Intent(context, CallForegroundService::class.java))
    }
  }
}
