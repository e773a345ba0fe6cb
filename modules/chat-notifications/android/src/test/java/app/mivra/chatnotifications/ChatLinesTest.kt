package app.mivra.chatnotifications

import org.junit.Assert.assertEquals
import org.junit.Assert.assertNull
import org.junit.Test

class ChatLinesTest {
  private fun message(id: String, writtenAt: Long, text: String = id) = lineOf(
    mapOf(
      "message_id" to id,
      "message" to text,
      "messaging_style_person_name" to "Mara",
      "messaging_style_person_key" to "sender_1",
      "messaging_style_message_timestamp" to "$writtenAt",
    ),
  )

  /** Each message finds what the notification kept of those before. */
  private fun shown(vararg messages: ChatLine) =
    messages.fold(emptyArray<String>()) { kept, next -> linesWith(next, linesIn(kept))?.packed() ?: kept }.let(::linesIn)

  @Test
  fun `the last eight lines are shown, in the order in which they were written`() {
    val many = (1..10L).map { message("m$it", it) }
    assertEquals(many.takeLast(8), shown(*many.toTypedArray()))
    assertEquals(listOf("early", "late"), shown(message("late", 2), message("early", 1)).map { it.text })
  }

  @Test
  fun `a message that stands there already changes nothing`() = assertNull(linesWith(message("m", 2, "again"), listOf(message("m", 1))))

  @Test
  fun `a long message is cut between two letters`() {
    assertEquals("a".repeat(1000), message("m", 1, "a".repeat(1000)).text)
    assertEquals("a".repeat(999) + "…", message("m", 1, "a".repeat(999) + "😀 and more").text)
  }
}
