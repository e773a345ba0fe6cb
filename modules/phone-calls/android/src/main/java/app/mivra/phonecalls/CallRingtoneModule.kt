package app.mivra.phonecalls

import android.media.AudioManager
import android.media.ToneGenerator
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class CallRingtoneModule : Module() {
  private var tone: ToneGenerator? = null

  private fun stop() {
    tone?.release()
    tone = null
  }

  override fun definition() = ModuleDefinition {
    Name("CallRingtoneModule")

    // On the call's own stream: it comes out wherever the voices will.
    AsyncFunction("playOutgoingRingtone") {
      stop()
      tone = ToneGenerator(AudioManager.STREAM_VOICE_CALL, 60).apply { startTone(ToneGenerator.TONE_SUP_RINGTONE) }
    }

    AsyncFunction("stopRingtone") { stop() }
    OnDestroy { stop() }
  }
}
