package app.mivra.phonecalls

import android.content.Context
import android.media.AudioManager
import android.media.MediaPlayer
import android.media.RingtoneManager
import android.media.ToneGenerator
import expo.modules.kotlin.exception.Exceptions
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition

class CallRingtoneModule : Module() {
  private var tone: ToneGenerator? = null
  private var ringtone: MediaPlayer? = null

  private fun stop() {
    tone?.release()
    tone = null
    ringtone?.release()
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
      ringtone = ringtoneOf(appContext.reactContext ?: throw Exceptions.ReactContextLost())
    }

    AsyncFunction("stopRingtone") { stop() }
    OnDestroy { stop() }
  }

  /** A player, since the system's own ringtones go on for ever only from Android 9 on. None where the owner has chosen silence. */
  private fun ringtoneOf(context: Context): MediaPlayer? {
    if (RingtoneManager.getActualDefaultRingtoneUri(context, RingtoneManager.TYPE_RINGTONE) == null) return null
    return MediaPlayer().apply {
      setAudioAttributes(RINGTONE)
      // By this name the system hands out its own copy; the file itself may be closed to the app.
      setDataSource(context, RingtoneManager.getDefaultUri(RingtoneManager.TYPE_RINGTONE))
      isLooping = true
      prepare()
      start()
    }
  }
}
