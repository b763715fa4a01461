import type { PlainRecord } from "../../../../shared/values.ts";

/** Under these, importers keep what the window shows beside a text. */
const SEARCHED_KEYS: ReadonlySet<string | undefined> = new Set(
  [
    // Of people
    "name full_name display_name first_name last_name nickname nicknames phonetic_name",
    "from from_name to cc bcc to_names cc_names bcc_names sender sender_name speaker participants forwarded_from",
    "author author_name author_handle mentions organizer organizer_name",
    "email emails phone number business home mobile formatted impps",
    "organization organizations department job_title titles roles",
    // Of entries
    "title subject calendar_name filename file_name tags hashtags location place_name recurrence",
    "url urls source_url sourceUrl description note notes",
  ].flatMap((keys) => keys.split(" ")),
);

const SENDER_KEYS: ReadonlySet<string | undefined> = new Set(["sender", "author", "participants"]);
/** In place of a name or an address. */
const INTERNAL_SENDER = /^(?:self|unknown|user|assistant|(?:user|channel|chat)\d+)$/;
/** Their accounts have numbers, and older exports of Telegram name senders by nothing else. */
const NUMBERING_PLATFORMS: ReadonlySet<unknown> = new Set(["twitter", "telegram"]);

/**
 * Whether an entry is found by the text under these keys. Whatever else importers note, such as ids, kinds and styles,
 * would bring entries in which nobody can read what was searched for. `properties` are all that they say of the block.
 */
export function isSearchedProperty(text: string, path: readonly string[], properties: PlainRecord): boolean {
  const key = path.at(-1);
  if (!SEARCHED_KEYS.has(key)) return false;
  // The list in which an article waits to be read.
  if (key === "location") return properties.platform !== "readwise-reader";
  // Of a folder that the importer made, it is how many things are in it.
  if (key === "description" || key === "tags")
    return !("item_count" in properties || "entry_count" in properties);
  // The work that a passage is from tells it already.
  if (key === "source_url" || key === "sourceUrl")
    return !("source_title" in properties || "text" in properties);
  if (!SENDER_KEYS.has(key)) return true;
  // Outlines name who wrote each line, and the window names only the writer of a page.
  if (key === "author" && "page_uid" in properties) return false;
  // Elsewhere such a number is that of a phone.
  const isAccountNumber = NUMBERING_PLATFORMS.has(properties.platform) && /^\d+$/.test(text);
  return !isAccountNumber && !INTERNAL_SENDER.test(text);
}
