package app.mivra.shares

import org.junit.Assert.assertEquals
import org.junit.Test

class PendingSharesTest {
  @Test
  fun `what was handed over is forgotten, and what came since then is not`() {
    PendingShares.add("a")
    PendingShares.clear()
    assertEquals(listOf("a"), PendingShares.get())
    PendingShares.add("b")
    PendingShares.clear()
    assertEquals(listOf("b"), PendingShares.get())
    PendingShares.clear()
    PendingShares.clear()
    assertEquals(emptyList<String>(), PendingShares.get())
  }
}
