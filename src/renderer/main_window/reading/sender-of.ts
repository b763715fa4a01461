import { withoutWikiLinks } from "../../../../shared/reading/text/link-notes.ts";

type Fields = Readonly<Record<string, unknown>>;

/** By which sources say who an entry is from: a mail, a post, a book, and of a page its site. */
const SENDERS = ["from_name", "from", "author_name", "author_handle", "author", "domain"];

/** Who an entry is from; empty where nobody says that. */
export function senderOf({ metadata }: { readonly metadata?: unknown }): string {
  const { entity } = (metadata ?? {}) as { entity?: { properties?: Fields } };
  const names = SENDERS.map((field) => entity?.properties?.[field]);
  const name = names.find((each): each is string => typeof each === "string" && each.trim() !== "");
  // The author of a note may have a note, too.
  return withoutWikiLinks(name?.trim() ?? "");
}
