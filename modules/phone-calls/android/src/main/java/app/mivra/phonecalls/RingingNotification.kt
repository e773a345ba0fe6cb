package app.mivra.phonecalls

import android.app.Notification
import android.app.NotificationChannel
import android.app.NotificationManager
import android.app.PendingIntent
import android.app.Person
import android.content.Context
import android.content.Intent
import android.media.AudioAttributes
import android.media.RingtoneManager
import android.os.Build
import android.os.Handler
import android.os.Looper
import org.json.JSONObject

/** As loud as the phone's owner wants it to ring, and silent when it is. */
val RINGTONE: AudioAttributes = AudioAttributes.Builder()
  .setUsage(AudioAttributes.USAGE_NOTIFICATION_RINGTONE)
  .setContentType(AudioAttributes.CONTENT_TYPE_SONIFICATION)
  .build()

private const val CHANNEL = "ringing"
private const val ID = 4501
private const val RINGS_FOR_MS = 45_000L
private val VIBRATION = longArrayOf(0, 500, 200, 500, 200, 500)
private const val FLAGS = PendingIntent.FLAG_UPDATE_CURRENT or PendingIntent.FLAG_IMMUTABLE

/** What the system's notifications and intents carry of a call, and the fields in it. */
fun textOf(call: Map<String, Any?>): String = JSONObject(call.filterValues { it != null }).toString()
fun fieldsOf(call: String): Map<String, Any?> = JSONObject(call).run { keys().asSequence().associateWith(::get) }

/** Rings with the phone's own ringtone, over the lock screen too, and needs nothing of the app while it does. */
object RingingNotification {
  private val timer = Handler(Looper.getMainLooper())

  fun show(context: Context, call: Map<String, Any?>) {
    val manager = context.getSystemService(NotificationManager::class.java)
    if (!isAllowed(manager)) throw IllegalStateException("Notifications are not allowed")
    val text = textOf(call)
    val caller = (call["callerName"] as? String).orEmpty().ifEmpty { "Unknown Caller" }
    val open = opens(context, OPEN, text)
    val decline = PendingIntent.getService(context, 0, Intent(context, DeclineService::class.java).putExtra(EXTRA_CALL, text), FLAGS)
    val notification = builder(context)
      .setSmallIcon(iconOf(context))
      .setCategory(Notification.CATEGORY_CALL)
      .setVisibility(Notification.VISIBILITY_PUBLIC)
      .also { it.offer(caller, decline, opens(context, ANSWER, text)) }
      .setContentIntent(open)
      .setFullScreenIntent(open, true)
      .setOngoing(true)
      .build()
    // The ringtone goes on until somebody reacts.
    notification.flags = notification.flags or Notification.FLAG_INSISTENT
    manager.notify(ID, notification)
    timer.removeCallbacksAndMessages(null)
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O) timer.postDelayed({ hide(context) }, RINGS_FOR_MS)
  }

  fun hide(context: Context) = context.getSystemService(NotificationManager::class.java).cancel(ID)

  private fun isAllowed(manager: NotificationManager): Boolean {
    if (!manager.areNotificationsEnabled()) return false
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O) return true
    manager.createNotificationChannel(
      NotificationChannel(CHANNEL, "Incoming calls", NotificationManager.IMPORTANCE_HIGH).apply {
        setSound(RingtoneManager.getDefaultUri(RingtoneManager.TYPE_RINGTONE), RINGTONE)
        enableVibration(true)
        vibrationPattern = VIBRATION
        lockscreenVisibility = Notification.VISIBILITY_PUBLIC
      },
    )
    return manager.getNotificationChannel(CHANNEL)?.importance != NotificationManager.IMPORTANCE_NONE
  }

  /** Before there were channels, each notification said by itself how it sounds, and stayed until it was taken away. */
  @Suppress("DEPRECATION")
  private fun builder(context: Context) =
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) Notification.Builder(context, CHANNEL).setTimeoutAfter(RINGS_FOR_MS)
    else Notification.Builder(context)
      .setPriority(Notification.PRIORITY_MAX)
      .setSound(RingtoneManager.getDefaultUri(RingtoneManager.TYPE_RINGTONE), RINGTONE)
      .setVibrate(VIBRATION)

  private fun Notification.Builder.offer(caller: String, decline: PendingIntent, answer: PendingIntent) {
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.S) {
      val person = Person.Builder().setName(caller).setImportant(true).build()
      setStyle(Notification.CallStyle.forIncomingCall(person, decline, answer))
      return
    }
    setContentTitle(caller)
    setContentText("Incoming call")
    addAction(Notification.Action.Builder(null, "Decline", decline).build())
    addAction(Notification.Action.Builder(null, "Answer", answer).build())
  }

  private fun opens(context: Context, action: String, call: String): PendingIntent {
    val intent = Intent(context, CallActivity::class.java).setAction(action).putExtra(EXTRA_CALL, call)
    return PendingIntent.getActivity(context, 0, intent.addFlags(Intent.FLAG_ACTIVITY_NEW_TASK), FLAGS)
  }
}
