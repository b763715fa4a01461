/** What programs call a message, and by which ids they know it and its chat. */
const UNSEARCHED_KEYS: ReadonlySet<string | undefined> = new Set([
  "platform",
  "variant",
  "role",
  "source_event_kind",
  "send_effect",
  "channel",
  "conversation_id",
  "thread_id",
  "message_id",
  "in_reply_to",
  "references",
  "reply_to",
  "quote_of",
  "repost_of",
  "thread_originator",
  "thread_originator_part",
]);
const SENDER_KEYS: ReadonlySet<string | undefined> = new Set(["sender", "author", "participants"]);
/** In place of a name or an address. */
const INTERNAL_SENDER = /^(?:self|unknown|user|assistant|(?:user|channel|chat)\d+)$/;
const TIME = /^\d{4}-?\d\d-?\d\dT[\d:.]+(?:Z|[+-]\d\d:?\d\d)?$/;
/** Their accounts have numbers, and older exports of Telegram name senders by nothing else. */
const NUMBERING_PLATFORMS: ReadonlySet<unknown> = new Set(["twitter", "telegram"]);

/**
 * Whether people search for the text under these keys. Every message of a chat has the others, so that a search for
 * "text" or "user" would find all of them. The platform is the one that the properties name.
 */
export function isSearchedProperty(text: string, path: readonly string[], platform: unknown): boolean {
  const key = path.at(-1);
  if (UNSEARCHED_KEYS.has(key) || TIME.test(text)) return false;
  if (!SENDER_KEYS.has(key)) return true;
  // Elsewhere such a number is that of a phone.
  const isAccountNumber = NUMBERING_PLATFORMS.has(platform) && /^\d+$/.test(text);
  return !isAccountNumber && !INTERNAL_SENDER.test(text);
}
