package app.mivra.phonecalls

import android.content.Context
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import org.json.JSONObject

class CallForegroundServiceModule : Module() {
  private val context: Context
    get() = appContext.reactContext ?: throw Exceptions.ReactContextLost()

  private fun listen() = CallEvents.listen { name, call -> sendEvent(name, mapOf("call" to call)) }

  override fun definition() = ModuleDefinition {
    Name("CallForegroundService")
    Events(CallEvents.ANSWERED, CallEvents.DECLINED, CallEvents.OPENED)
    OnStartObserving(CallEvents.ANSWERED) { listen() }
    OnStopObserving(CallEvents.ANSWERED) { CallEvents.listen(null) }
    OnDestroy { CallEvents.listen(null) }

    Function("takeEarlierEvents") { CallEvents.takeEarlier() }

    AsyncFunction("start") { call: Map<String, Any?> -> RingingNotification.show(context, JSONObject(call)) }

    AsyncFunction("updateState") { text: String -> CallForegroundService.say(context, text) }

    AsyncFunction("stop") {
      RingingNotification.hide(context)
      CallForegroundService.end(context)
    }

    AsyncFunction("leaveLockScreen") { LockScreen.leave(appContext.currentActivity) }
  }
}
