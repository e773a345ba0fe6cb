package app.mivra.chatnotifications

/** What somebody wrote, as a notification shows it. */
data class ChatLine(val messageId: String, val text: String, val name: String, val personKey: String, val writtenAt: Long)

private const val MOST = 8
/** A message may be long, and the system refuses what is larger than a megabyte. */
private const val LONGEST = 1000

private fun cut(text: String): String {
  if (text.length <= LONGEST) return text
  val end = if (text[LONGEST - 1].isHighSurrogate()) LONGEST - 1 else LONGEST
  return text.substring(0, end) + "…"
}

fun lineOf(message: Map<String, String>) = ChatLine(
  messageId = message["message_id"].orEmpty(),
  text = cut(message["message"].orEmpty()),
  name = cut(message["messaging_style_person_name"].orEmpty()),
  personKey = message["messaging_style_person_key"].orEmpty(),
  writtenAt = message["messaging_style_message_timestamp"]?.toLongOrNull() ?: System.currentTimeMillis(),
)

/** The latest lines, in the order in which they were written; nothing when the message stands there already. */
fun linesWith(next: ChatLine, earlier: List<ChatLine>): List<ChatLine>? =
  if (earlier.any { it.messageId == next.messageId }) null else (earlier + next).sortedBy { it.writtenAt }.takeLast(MOST)

/** The form in which a notification keeps its lines for the next message. */
fun List<ChatLine>.packed(): Array<String> =
  flatMap { listOf(it.messageId, it.text, it.name, it.personKey, it.writtenAt.toString()) }.toTypedArray()

fun linesIn(packed: Array<String>): List<ChatLine> =
  packed.toList().chunked(5) { (messageId, text, name, personKey, writtenAt) ->
    ChatLine(messageId, text, name, personKey, writtenAt.toLong())
  }
