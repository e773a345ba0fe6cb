package app.mivra.chatnotifications

import org.junit.Assert.assertEquals
import org.junit.Assert.assertNull
import org.junit.Test

class OpenedChatTest {
  @Test
  fun `a pressed conversation is handed over until it is cleared, and one that is pressed meanwhile stays`() {
    assertNull(OpenedChat.get())
    OpenedChat.press("a")
    assertEquals("a", OpenedChat.get())
    OpenedChat.press("b")
    OpenedChat.clear()
    assertEquals("b", OpenedChat.get())
    OpenedChat.clear()
    assertNull(OpenedChat.get())
  }
}
