package app.mivra.chatnotifications

import android.content.Context
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class ChatNotificationModule : Module() {
  private val context: Context
    get() = appContext.reactContext ?: throw Exceptions.ReactContextLost()

  private val tell = { conversationId: String -> sendEvent("ChatNotificationOpened", mapOf("conversationId" to conversationId)) }

  override fun definition() = ModuleDefinition {
    Name("ChatNotificationModule")
    Events("ChatNotificationOpened")
    OnCreate { OpenedChat.listener = tell }
    // When the scripts start anew, the next module listens before this one ends.
    OnDestroy { if (OpenedChat.listener === tell) OpenedChat.listener = null }
    OnActivityEntersForeground { appContext.reactContext?.let(ChatNotification::hideAll) }

    AsyncFunction("renderDecryptedChatNotification") { message: Map<String, String> -> ChatNotification.show(context, message) }
    AsyncFunction("getPendingConversationId") { OpenedChat.get() }
    AsyncFunction("clearPendingConversationId") { OpenedChat.clear() }
  }
}
