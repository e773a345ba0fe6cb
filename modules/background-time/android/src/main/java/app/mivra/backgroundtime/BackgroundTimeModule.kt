package app.mivra.backgroundtime

import android.content.Context
import android.content.Intent
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class BackgroundTimeModule : Module() {
  private val context: Context
    get() = appContext.reactContext ?: throw Exceptions.ReactContextLost()

  override fun definition() = ModuleDefinition {
    Name("BackgroundTime")

    // Rejects when the app has been out of sight for too long to start anything.
    AsyncFunction("begin") {
      context.startService(Intent(context, TimeService::class.java))
      Unit
    }
    AsyncFunction("wakeWithLine") { afterMs: Double -> LineJob.plan(context, afterMs.toLong()) }
  }
}
