package app.mivra.phonecalls

import android.app.Notification
import android.app.NotificationChannel
import android.app.NotificationManager
import android.app.PendingIntent
import android.content.Context
import android.content.Intent
import android.media.AudioAttributes
import android.media.RingtoneManager
import android.os.Build
import androidx.core.app.NotificationCompat
import androidx.core.app.NotificationManagerCompat
import androidx.core.app.Person
import org.json.JSONObject

const val EXTRA_EVENT = "app.mivra.phonecalls.event"
const val EXTRA_CALL = "app.mivra.phonecalls.call"

/** As loud as the phone's owner wants it to ring, and silent when it is. */
val RINGTONE: AudioAttributes = AudioAttributes.Builder()
  .setUsage(AudioAttributes.USAGE_NOTIFICATION_RINGTONE)
  .setContentType(AudioAttributes.CONTENT_TYPE_SONIFICATION)
  .build()

private const val CHANNEL = "ringing"
private const val ID = 4501
private const val RINGS_FOR_MS = 45_000L

/** Rings with the phone's own ringtone, over the lock screen too, and needs nothing of the app while it does. */
object RingingNotification {
  fun show(context: Context, call: JSONObject) {
    val manager = NotificationManagerCompat.from(context)
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) manager.createNotificationChannel(channel())

    val open = opens(context, call, CallEvents.OPENED)
    val decline = PendingIntent.getBroadcast(context, 0, filled(Intent(context, DeclineReceiver::class.java), call, CallEvents.DECLINED), FLAGS)
    val caller = Person.Builder().setName(call.optString("callerName").ifEmpty { "Unknown Caller" }).setImportant(true).build()
    val notification = NotificationCompat.Builder(context, CHANNEL)
      .setSmallIcon(context.applicationInfo.icon)
      .setCategory(NotificationCompat.CATEGORY_CALL)
      .setPriority(NotificationCompat.PRIORITY_MAX)
      .setStyle(NotificationCompat.CallStyle.forIncomingCall(caller, decline, opens(context, call, CallEvents.ANSWERED)))
      .setContentIntent(open)
      .setFullScreenIntent(open, true)
      .setOngoing(true)
      .setTimeoutAfter(RINGS_FOR_MS)
      .build()
    // The ringtone goes on until somebody reacts.
    notification.flags = notification.flags or Notification.FLAG_INSISTENT
    try {
      manager.notify(ID, notification)
    } catch (refused: SecurityException) {
      throw IllegalStateException("Notifications are not allowed", refused)
    }
  }

  fun hide(context: Context) = NotificationManagerCompat.from(context).cancel(ID)

  private const val FLAGS = PendingIntent.FLAG_UPDATE_CURRENT or PendingIntent.FLAG_IMMUTABLE

  private fun filled(intent: Intent, call: JSONObject, event: String) =
    intent.putExtra(EXTRA_EVENT, event).putExtra(EXTRA_CALL, call.toString())

  /** Extras don't tell two intents apart; the request code does. */
  private fun opens(context: Context, call: JSONObject, event: String): PendingIntent {
    val intent = filled(Intent(context, CallActivity::class.java), call, event).addFlags(Intent.FLAG_ACTIVITY_NEW_TASK)
    return PendingIntent.getActivity(context, event.hashCode(), intent, FLAGS)
  }

  @androidx.annotation.RequiresApi(Build.VERSION_CODES.O)
  private fun channel() = NotificationChannel(CHANNEL, "Incoming calls", NotificationManager.IMPORTANCE_HIGH).apply {
    setSound(RingtoneManager.getDefaultUri(RingtoneManager.TYPE_RINGTONE), RINGTONE)
    enableVibration(true)
    vibrationPattern = longArrayOf(0, 500, 200, 500, 200, 500)
    lockscreenVisibility = Notification.VISIBILITY_PUBLIC
  }
}
