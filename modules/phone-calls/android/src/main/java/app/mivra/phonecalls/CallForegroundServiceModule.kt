package app.mivra.phonecalls

import android.content.Context
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class CallForegroundServiceModule : Module() {
  private val context: Context
    get() = appContext.reactContext ?: throw Exceptions.ReactContextLost()

  private val tell = { event: String, call: String -> sendEvent(event, fieldsOf(call)) }

  override fun definition() = ModuleDefinition {
    Name("CallForegroundService")
    Events("CallAnswered", "IncomingCallFromLockScreen")
    OnCreate { PendingCalls.listener = tell }
    OnDestroy {
      // When the scripts start anew, the next module listens before this one ends.
      if (PendingCalls.listener === tell) PendingCalls.listener = null
      // The call's room has ended with the scripts.
      appContext.reactContext?.let(CallForegroundService::end)
    }
    OnActivityEntersForeground { appContext.reactContext?.let(CallForegroundService::start) }

    AsyncFunction("start") { call: Map<String, Any?> -> RingingNotification.show(context, call) }
    AsyncFunction("updateState") { text: String -> CallForegroundService.say(context, text) }
    AsyncFunction("stop") {
      RingingNotification.hide(context)
      CallForegroundService.end(context)
    }
    AsyncFunction("leaveLockScreen") { LockScreen.leave() }
  }
}
