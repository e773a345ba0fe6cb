package app.mivra.phonecalls

import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class CallDataModule : Module() {
  override fun definition() = ModuleDefinition {
    Name("CallDataModule")

    AsyncFunction("getPendingCallData") { PendingCalls.answered.get() }
    AsyncFunction("clearPendingCallData") { PendingCalls.answered.clear() }
    AsyncFunction("getPendingIncomingCall") { PendingCalls.opened.get() }
    AsyncFunction("clearPendingIncomingCall") { PendingCalls.opened.clear() }
    AsyncFunction("dismissCallNotificationFromJS") {
      RingingNotification.hide(appContext.reactContext ?: throw Exceptions.ReactContextLost())
    }
  }
}
