package app.mivra.mediastorage

import org.junit.Assert.assertEquals
import org.junit.Test

class ViewedTypesTest {
  @Test
  fun `a text that no app knows by its type is shown as a plain one`() {
    val docx = "application/vnd.openxmlformats-officedocument.wordprocessingml.document"
    assertEquals(listOf("application/octet-stream", "text/plain"), viewedTypes("Notes.MD", "application/octet-stream"))
    assertEquals(listOf("application/json", "text/plain"), viewedTypes("data", "application/json"))
    assertEquals(listOf("text/plain"), viewedTypes("a.txt", "text/plain"))
    assertEquals(listOf("application/pdf"), viewedTypes("plan.pdf", "application/pdf"))
    assertEquals(listOf(docx), viewedTypes("letter.docx", docx))
    assertEquals(listOf("*/*"), viewedTypes("thing", ""))
  }
}
