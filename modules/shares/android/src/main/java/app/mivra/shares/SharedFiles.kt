package app.mivra.shares

import android.content.Context
import android.content.Intent
import android.net.Uri
import android.os.Parcelable
import android.provider.OpenableColumns
import android.util.Log
import android.webkit.MimeTypeMap
import java.io.File
import java.io.InputStream
import java.util.UUID

/** The scripts take no larger file. */
private const val LARGEST = 500L shl 20
private const val DAY_MS = 24 * 3600 * 1000L

/** An open file of another app. */
class Source(val content: InputStream, val name: String?, val mimeType: String?)

/** What an intent shares. Whoever wrote it may have written anything. */
class Share(intent: Intent) {
  private val isOne = intent.action == Intent.ACTION_SEND

  val texts = partsOf<CharSequence> {
    if (isOne) listOf(intent.getCharSequenceExtra(Intent.EXTRA_TEXT)) else intent.getCharSequenceArrayListExtra(Intent.EXTRA_TEXT)
  }.map { it.toString() }

  @Suppress("DEPRECATION")
  val addresses = partsOf<Uri> {
    if (isOne) listOf(intent.getParcelableExtra<Parcelable>(Intent.EXTRA_STREAM))
    else intent.getParcelableArrayListExtra<Parcelable>(Intent.EXTRA_STREAM)
  }
}

private inline fun <reified Part> partsOf(read: () -> List<Any?>?): List<Part> =
  try {
    read().orEmpty().filterIsInstance<Part>()
  } catch (failure: RuntimeException) {
    Log.w("Mivra", "A share can't be read", failure)
    emptyList()
  }

/** Other apps lend their files to one window, for as long as it is there; what was opened by then can be read to its end. */
class SharedFiles(private val context: Context) {
  private val folder = File(context.cacheDir, "shares")

  fun open(address: Uri): Source? =
    try {
      if (!isForeign(address.scheme, address.authority, context.packageName)) throw SecurityException("No other app has lent this file")
      val name = nameOf(address)
      context.contentResolver.openInputStream(address)?.let { Source(it, name, typeOf(address, name)) }
    } catch (failure: Exception) {
      Log.w("Mivra", "A shared file can't be opened", failure)
      null
    }

  private fun nameOf(address: Uri): String? =
    context.contentResolver.query(address, arrayOf(OpenableColumns.DISPLAY_NAME), null, null, null)?.use {
      if (it.moveToFirst()) it.getString(0) else null
    }

  private fun typeOf(address: Uri, name: String?): String? =
    context.contentResolver.getType(address)
      ?: MimeTypeMap.getSingleton().getMimeTypeFromExtension(name.orEmpty().substringAfterLast('.', "").lowercase())

  fun copy(source: Source): SharedFile? {
    val target = File(folder, UUID.randomUUID().toString())
    return try {
      folder.mkdirs()
      source.content.use { copy(it, target, minOf(LARGEST, folder.usableSpace)) }
      SharedFile(target.path, source.name, source.mimeType)
    } catch (failure: Exception) {
      Log.w("Mivra", "A shared file can't be taken", failure)
      null
    }
  }

  /** The scripts remove what they take, but not what nobody sent. */
  fun removeOld() {
    for (file in folder.listFiles().orEmpty()) if (file.lastModified() < System.currentTimeMillis() - DAY_MS) file.delete()
  }
}
