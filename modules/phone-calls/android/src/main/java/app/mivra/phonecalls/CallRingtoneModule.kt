package app.mivra.phonecalls

import android.media.AudioManager
import android.media.Ringtone
import android.media.RingtoneManager
import android.media.ToneGenerator
import android.os.Build
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class CallRingtoneModule : Module() {
  private var tone: ToneGenerator? = null
  private var ringtone: Ringtone? = null

  private fun stop() {
    tone?.release()
    tone = null
    ringtone?.stop()
    ringtone = null
  }

  override fun definition() = ModuleDefinition {
    Name("CallRingtoneModule")

    // On the call's own stream: it comes out wherever the voices will.
    AsyncFunction("playOutgoingRingtone") {
      stop()
      tone = ToneGenerator(AudioManager.STREAM_VOICE_CALL, 60).apply { startTone(ToneGenerator.TONE_SUP_RINGTONE) }
    }

    // The phone's own ringtone, for a call that the app itself shows.
    AsyncFunction("playIncomingRingtone") {
      stop()
      val context = appContext.reactContext ?: throw Exceptions.ReactContextLost()
      ringtone = RingtoneManager.getRingtone(context, RingtoneManager.getDefaultUri(RingtoneManager.TYPE_RINGTONE))?.apply {
        audioAttributes = RINGTONE
        if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.P) isLooping = true
        play()
      }
    }

    AsyncFunction("stopRingtone") { stop() }
    OnDestroy { stop() }
  }
}
