package app.mivra.shares

import java.io.File
import java.io.IOException
import java.io.InputStream
import org.json.JSONArray
import org.json.JSONObject

/** The copy that was made of a shared file. */
data class SharedFile(val path: String, val name: String?, val mimeType: String?)

/**
 * Any app can share, also the address of a file that only we may read: it would be sent off. Android leaves out what stands before "@" and
 * heeds no letter case.
 */
fun isForeign(scheme: String?, authority: String?, applicationId: String): Boolean =
  scheme == "content" && authority != null && !authority.substringAfterLast('@').startsWith(applicationId, ignoreCase = true)

/** A text as it is, or a list of files and the words that came with them. A text that looks like such a list goes into one. */
fun payloadOf(texts: List<String>, files: List<SharedFile>): String? {
  val words = texts.filter { it.isNotBlank() }.joinToString("\n\n")
  if (files.isEmpty() && !words.startsWith("[")) return words.ifEmpty { null }
  val list = JSONArray()
  if (words.isNotEmpty()) list.put(JSONObject().put("mimeType", "text/plain").put("data", words))
  for ((path, name, mimeType) in files) list.put(JSONObject().put("mimeType", mimeType).put("tempPath", path).put("fileName", name))
  return list.toString()
}

/** Leaves nothing of a file that is too large. */
fun copy(source: InputStream, target: File, most: Long) {
  try {
    target.outputStream().use { out ->
      val piece = ByteArray(1 shl 16)
      var left = most
      while (true) {
        val length = source.read(piece)
        if (length < 0) return
        left -= length
        if (left < 0) throw IOException("The file is larger than $most bytes")
        out.write(piece, 0, length)
      }
    }
  } catch (failure: IOException) {
    target.delete()
    throw failure
  }
}
