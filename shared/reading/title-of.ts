import { shortenAddresses } from "./shorten-addresses.ts";

interface Titled {
  readonly sourceUid?: string;
  readonly content: string;
  readonly metadata?: unknown;
  readonly offsetContent?: { readonly text: string };
}

const LONGEST_TITLE = 160;

/** The parts of a mailbox, which importers name with words of their own. */
const PARTS_OF_MAILBOX: ReadonlyMap<string, string> = new Map([
  ["pst:root:emails", "Mail"],
  ["pst:root:calendar", "Calendar"],
  ["pst:root:contacts", "Contacts"],
]);

export const nameMailboxPart = (sourceUid: string): string | undefined => PARTS_OF_MAILBOX.get(sourceUid);

/** How an entry is called. Pages without a title are known by their address. */
export function titleOf(block: Titled): string {
  const part = nameMailboxPart(block.sourceUid ?? "");
  if (part) return part;
  const [first = ""] = (writtenTextOf(block).trim() || bookmarkedAddressOf(block.metadata)).split("\n", 1);
  // An address that is all of the name tells more than its site.
  const line = first.includes(" ") ? shortenAddresses(first) : first;
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE)}…` : line || "Untitled";
}

/** Of posts and messages of X, the content has escaped signs and shortened links. */
export function writtenTextOf({ content, metadata, offsetContent }: Titled): string {
  const { processed_data: source } = (metadata ?? {}) as { processed_data?: { datasource?: unknown } };
  if (source?.datasource !== "x-twitter") return content;
  return offsetContent?.text.replaceAll("\uFFFC", "\n").trim() || content;
}

/** Where a bookmark leads. Empty for everything else. */
export function bookmarkedAddressOf(metadata: unknown): string {
  const { entity } = (metadata ?? {}) as { entity?: { type?: string; properties?: { url?: unknown } } };
  const url = entity?.type === "Bookmark" && entity.properties?.url;
  return typeof url === "string" ? url : "";
}
