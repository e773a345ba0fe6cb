package app.mivra.phonecalls

import org.junit.Assert.assertEquals
import org.junit.Assert.assertNull
import org.junit.Test

class PendingCallsTest {
  @Test
  fun `an answered call waits until it is cleared, and one that is answered meanwhile stays`() {
    val heard = mutableListOf<String>()
    PendingCalls.answer("first")
    PendingCalls.listener = { event, call -> heard.add("$event $call") }
    PendingCalls.open("looked at")
    assertEquals("first", PendingCalls.answered.get())
    PendingCalls.answer("second")
    PendingCalls.answered.clear()
    assertEquals("second", PendingCalls.answered.get())
    PendingCalls.answered.clear()
    assertNull(PendingCalls.answered.get())
    assertEquals("looked at", PendingCalls.opened.get())
    assertEquals(listOf("IncomingCallFromLockScreen looked at", "CallAnswered second"), heard)
  }
}
