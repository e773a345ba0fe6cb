package app.mivra.shares

import android.app.Activity
import android.os.Bundle
import android.os.Handler
import android.os.Looper
import android.widget.Toast
import kotlin.concurrent.thread

private const val PATIENCE_MS = 1000L

/** Where other apps share to. It gives way to the app as soon as all files are open, and copies them then. */
class ShareActivity : Activity() {
  override fun onCreate(state: Bundle?) {
    super.onCreate(state)
    val share = Share(intent)
    thread {
      val files = SharedFiles(applicationContext)
      val sources = share.addresses.map(files::open)
      runOnUiThread(::giveWay)
      val waits = Runnable { say("Getting ready what you share…") }
      main.postDelayed(waits, PATIENCE_MS)
      files.removeOld()
      val copies = sources.mapNotNull { it?.let(files::copy) }
      main.removeCallbacks(waits)
      val payload = payloadOf(share.texts, copies)
      payload?.let(PendingShares::add)
      if (payload == null || copies.size < sources.size) main.post { say(if (payload == null) NOTHING else NOT_ALL) }
    }
  }

  private fun giveWay() {
    packageManager.getLaunchIntentForPackage(packageName)?.let(::startActivity)
    finish()
  }

  private fun say(text: String) = Toast.makeText(applicationContext, text, Toast.LENGTH_LONG).show()

  private companion object {
    const val NOTHING = "Mivra can't take this. A file may have up to 500 MB."
    const val NOT_ALL = "Mivra can't take all of these files. Each may have up to 500 MB."
    val main = Handler(Looper.getMainLooper())
  }
}
