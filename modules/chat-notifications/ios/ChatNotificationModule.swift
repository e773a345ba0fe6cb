import ExpoModulesCore
import UserNotifications

struct ChatNotification: Record {
  @Field var id: String = ""
  @Field var title: String = ""
  @Field var subtitle: String = ""
  @Field var body: String = ""
  @Field var thread: String = ""
  @Field var data: [String: String] = [:]
}

public class ChatNotificationModule: Module {
  public func definition() -> ModuleDefinition {
    Name("ChatNotificationModule")

    // The phone puts what has the same thread onto one pile.
    AsyncFunction("renderDecryptedChatNotification") { (notification: ChatNotification) async throws in
      let content = UNMutableNotificationContent()
      content.title = notification.title
      content.subtitle = notification.subtitle
      content.body = notification.body
      content.threadIdentifier = notification.thread
      content.userInfo = notification.data
      content.sound = .default
      let request = UNNotificationRequest(identifier: notification.id, content: content, trigger: nil)
      try await UNUserNotificationCenter.current().add(request)
    }
  }
}
