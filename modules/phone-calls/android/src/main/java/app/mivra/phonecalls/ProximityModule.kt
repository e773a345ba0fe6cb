package app.mivra.phonecalls

import android.content.Context
import android.os.PowerManager
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class ProximityModule : Module() {
  private val made = lazy {
    val context = appContext.reactContext ?: throw Exceptions.ReactContextLost()
    val power = context.getSystemService(Context.POWER_SERVICE) as PowerManager
    if (!power.isWakeLockLevelSupported(PowerManager.PROXIMITY_SCREEN_OFF_WAKE_LOCK)) null
    else power.newWakeLock(PowerManager.PROXIMITY_SCREEN_OFF_WAKE_LOCK, "mivra:call").apply { setReferenceCounted(false) }
  }

  private val lock by made

  override fun definition() = ModuleDefinition {
    Name("ProximityModule")

    AsyncFunction("setIsEnabled") { isEnabled: Boolean ->
      if (isEnabled) lock?.acquire() else lock?.release()
      lock != null
    }

    OnDestroy { if (made.isInitialized()) lock?.release() }
  }
}
