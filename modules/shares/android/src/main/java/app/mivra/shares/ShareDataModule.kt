package app.mivra.shares

import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class ShareDataModule : Module() {
  private val tell = { sendEvent("Android-ShareReceived") }

  override fun definition() = ModuleDefinition {
    Name("ShareDataModule")
    Events("Android-ShareReceived")
    OnCreate { PendingShares.listener = tell }
    // When the scripts start anew, the next module listens before this one ends.
    OnDestroy { if (PendingShares.listener === tell) PendingShares.listener = null }

    AsyncFunction("getPendingShareData") { PendingShares.get() }
    AsyncFunction("clearPendingShareData") { PendingShares.clear() }
  }
}
