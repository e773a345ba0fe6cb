package app.mivra.mediastorage

import java.io.File

/**
 * Where the files of messages lie: received ones in the visible folder, which the gallery and other apps look into. Without it they stay in
 * the app's own, as what is sent always does: some of that only waits there, and nobody else may show or delete it.
 */
class MediaFolders(private val visible: File?, own: File) {
  private val inner = File(own, "media")

  private fun received(name: String) = visible?.let { File(it, "Mivra $name") } ?: File(inner, name.lowercase())

  fun of(kind: String): File = received(
    when (kind) {
      "image" -> "Images"
      "video" -> "Videos"
      "audio" -> "Audio"
      else -> "Documents"
    },
  )

  fun info(): Map<String, String> = mapOf(
    "imagesPath" to of("image"),
    "videosPath" to of("video"),
    "audioPath" to of("audio"),
    "documentsMediaPath" to of("document"),
    "imagesSentPath" to File(inner, "sent/images"),
    "videosSentPath" to File(inner, "sent/videos"),
    "audioSentPath" to File(inner, "sent/audio"),
    "documentsSentPath" to File(inner, "sent/files"),
  ).mapValues { (_, folder) -> folder.path }
}

/** The gallery never shows half a file, and the two folders may lie on two disks: the copy gets its name when it is whole. */
fun moveInto(folder: File, source: File, name: String): File {
  folder.mkdirs()
  val unfinished = File(folder, ".$name.new")
  val target = File(folder, name)
  try {
    source.copyTo(unfinished, overwrite = true)
    if (!unfinished.renameTo(target)) throw FileSystemException(unfinished, target, "The copy can't get its name")
  } finally {
    unfinished.delete()
  }
  source.delete()
  return target
}
