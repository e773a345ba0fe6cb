package app.mivra.mediastorage

private val TEXT_TYPE = Regex("text/|json|xml")
private val TEXT_NAME = Regex("""\.(txt|md|markdown|json|xml|html?|csv)$""", RegexOption.IGNORE_CASE)

/** As what other apps are asked to show a file, one after the other: whoever shows texts shows all of them. */
fun viewedTypes(name: String, mimeType: String): List<String> {
  val isText = TEXT_NAME.containsMatchIn(name) || (TEXT_TYPE.containsMatchIn(mimeType) && "openxml" !in mimeType)
  return listOfNotNull(mimeType.ifBlank { "*/*" }, "text/plain".takeIf { isText }).distinct()
}
