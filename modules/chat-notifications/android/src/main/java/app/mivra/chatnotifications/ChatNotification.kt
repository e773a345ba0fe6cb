package app.mivra.chatnotifications

import android.app.KeyguardManager
import android.app.Notification
import android.app.NotificationChannel
import android.app.NotificationManager
import android.app.PendingIntent
import android.app.Person
import android.content.Context
import android.content.Intent
import android.net.Uri
import android.os.Build
import android.os.Bundle

private const val CHANNEL = "messages"
private const val ID = 4503
private const val LINES = "app.mivra.chatnotifications.lines"

/** One for each conversation, with what is new there. The words lie in the system's memory for as long as it stands, and on no disk. */
object ChatNotification {
  fun show(context: Context, message: Map<String, String>) {
    val manager = context.getSystemService(NotificationManager::class.java)
    if (!isAllowed(manager)) throw IllegalStateException("Notifications are not allowed")
    val conversationId = message["notification_tag"].orEmpty()
    val standing = manager.activeNotifications.find { it.id == ID && it.tag == conversationId }?.notification
    val lines = linesWith(lineOf(message), linesIn(standing?.extras?.getStringArray(LINES) ?: emptyArray())) ?: return
    val group = message["messaging_style_conversation_title"].takeIf { message["messaging_style_is_group_conversation"] == "true" }

    val notification = builder(context)
      .setStyle(style(lines, group))
      .setWhen(lines.last().writtenAt)
      .setContentIntent(opens(context, conversationId))
      .setAutoCancel(true)
      .setVisibility(Notification.VISIBILITY_PRIVATE)
      .setPublicVersion(builder(context).setContentTitle("Mivra").setContentText("New message").build())
      .addExtras(Bundle().apply { putStringArray(LINES, lines.packed()) })
      .build()
    manager.notify(conversationId, ID, notification)
  }

  /** Whoever opens the app sees there what is new, but for who answers a call over the lock. */
  fun hideAll(context: Context) {
    if (context.getSystemService(KeyguardManager::class.java).isKeyguardLocked) return
    val manager = context.getSystemService(NotificationManager::class.java)
    for (shown in manager.activeNotifications) if (shown.id == ID) manager.cancel(shown.tag, ID)
  }

  private fun isAllowed(manager: NotificationManager): Boolean {
    if (!manager.areNotificationsEnabled()) return false
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.O) return true
    val channel = NotificationChannel(CHANNEL, "Messages", NotificationManager.IMPORTANCE_HIGH).apply { enableVibration(true) }
    manager.createNotificationChannel(channel)
    return manager.getNotificationChannel(CHANNEL)?.importance != NotificationManager.IMPORTANCE_NONE
  }

  private fun builder(context: Context): Notification.Builder {
    val icon = context.resources.getIdentifier("mivra_notification", "drawable", context.packageName)
    return channelBuilder(context).setSmallIcon(icon).setCategory(Notification.CATEGORY_MESSAGE).setShowWhen(true)
  }

  @Suppress("DEPRECATION")
  private fun channelBuilder(context: Context) =
    if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) Notification.Builder(context, CHANNEL)
    else Notification.Builder(context).setPriority(Notification.PRIORITY_HIGH).setDefaults(Notification.DEFAULT_ALL)

  private fun style(lines: List<ChatLine>, group: String?): Notification.MessagingStyle {
    // The person who gets the messages; the system wants a name, and shows it nowhere.
    val reader = "You"
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.P) {
      @Suppress("DEPRECATION")
      return Notification.MessagingStyle(reader).setConversationTitle(group).apply {
        for (line in lines) addMessage(line.text, line.writtenAt, line.name)
      }
    }
    return Notification.MessagingStyle(Person.Builder().setName(reader).build()).setConversationTitle(group).apply {
      setGroupConversation(group != null)
      for (line in lines) addMessage(line.text, line.writtenAt, Person.Builder().setKey(line.personKey).setName(line.name).build())
    }
  }

  private fun opens(context: Context, conversationId: String): PendingIntent {
    // The data tells the intents of two conversations apart; extras don't.
    val intent = Intent(context, ChatActivity::class.java).setData(Uri.fromParts("chat", conversationId, null))
    return PendingIntent.getActivity(context, 0, intent.addFlags(Intent.FLAG_ACTIVITY_NEW_TASK), PendingIntent.FLAG_IMMUTABLE)
  }
}
