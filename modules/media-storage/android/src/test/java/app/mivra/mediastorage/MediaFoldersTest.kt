package app.mivra.mediastorage

import java.io.File
import java.nio.file.Files
import org.junit.Assert.assertEquals
import org.junit.Assert.assertFalse
import org.junit.Assert.assertThrows
import org.junit.Test

class MediaFoldersTest {
  private val own = File("/data/files")

  @Test
  fun `what is received is visible, and what is sent stays inside`() {
    val info = MediaFolders(File("/media/Mivra"), own).info()
    assertEquals("/media/Mivra/Mivra Images", info["imagesPath"])
    assertEquals("/media/Mivra/Mivra Documents", info["documentsMediaPath"])
    assertEquals(4, info.values.count { it.startsWith("/data/files/media/sent/") })
  }

  @Test
  fun `a phone without a visible folder keeps everything inside`() {
    val info = MediaFolders(null, own).info()
    assertEquals("/data/files/media/images", info["imagesPath"])
    assertEquals(8, info.values.toSet().count { it.startsWith("/data/files/media/") })
  }

  @Test
  fun `a file moves whole, in place of an earlier one of its name, or stays where it is`() {
    val place = Files.createTempDirectory("media").toFile()
    val source = File(place, "source").apply { writeText("new") }
    val folder = File(place, "Mivra/Mivra Images").apply { mkdirs() }
    File(folder, "IMG.jpg").writeText("an earlier one")
    assertEquals("new", moveInto(folder, source, "IMG.jpg").readText())
    assertFalse(source.exists())
    assertEquals(listOf("IMG.jpg"), folder.list()?.toList())

    source.writeText("next")
    File(folder, "taken/by a folder").mkdirs()
    assertThrows(FileSystemException::class.java) { moveInto(folder, source, "taken") }
    assertEquals("next", source.readText())
    assertEquals(setOf("IMG.jpg", "taken"), folder.list()?.toSet())
  }
}
