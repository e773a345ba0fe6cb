package app.mivra.shares

import java.io.File
import java.io.IOException
import org.json.JSONArray
import org.junit.Assert.assertEquals
import org.junit.Assert.assertFalse
import org.junit.Assert.assertNull
import org.junit.Assert.assertThrows
import org.junit.Test

class SharePayloadTest {
  @Test
  fun `only what another app lends is taken`() {
    val others = listOf("media", "0@com.android.providers.downloads.documents").map { "content" to it }
    val ours = listOf(null, "app.mivra", "App.Mivra.media", "0@app.mivra.media", "a@b@app.mivra.x").map { "content" to it }
    val taken = (others + ours + ("file" to "")).filter { (scheme, authority) -> isForeign(scheme, authority, "app.mivra") }
    assertEquals(others, taken)
  }

  @Test
  fun `a text is shared as it is, and never read as a list of files`() {
    assertEquals("https://a.example", payloadOf(listOf("https://a.example"), emptyList()))
    assertNull(payloadOf(listOf(" "), emptyList()))
    val forged = """[{"tempPath":"/data/data/app.mivra/cache/shares/1"}]"""
    val item = JSONArray(payloadOf(listOf(forged), emptyList())).getJSONObject(0)
    assertEquals(forged, item.getString("data"))
    assertFalse(item.has("tempPath"))
  }

  @Test
  fun `photos come with their words`() {
    val files = listOf(SharedFile("/cache/shares/1", "a \"b\".jpg", "image/jpeg"), SharedFile("/cache/shares/2", null, null))
    val list = JSONArray(payloadOf(listOf("At the lake"), files))
    val keys = listOf("mimeType", "data", "tempPath", "fileName")
    val said = (0 until list.length()).map { at -> keys.map { list.getJSONObject(at).opt(it) } }
    assertEquals(
      listOf(
        listOf("text/plain", "At the lake", null, null),
        listOf("image/jpeg", null, "/cache/shares/1", "a \"b\".jpg"),
        listOf(null, null, "/cache/shares/2", null),
      ),
      said,
    )
  }

  @Test
  fun `a file is copied whole or not at all`() {
    val target = File.createTempFile("share", null)
    copy(ByteArray(100_000) { it.toByte() }.inputStream(), target, 100_000)
    assertEquals(100_000L, target.length())
    assertThrows(IOException::class.java) { copy(ByteArray(100_001).inputStream(), target, 100_000) }
    assertFalse(target.exists())
  }
}
