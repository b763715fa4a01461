import { DATASOURCES } from "../../../../shared/datasources/datasources.ts";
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

const OFTEN_FROM_OTHERS = ["email", "post", "bookmark", "highlight"];

/** The kinds of sources whose entries say who they are from. */
export const KINDS_WITH_SENDERS: ReadonlySet<string> = new Set(
  DATASOURCES.filter(({ importer }) =>
    OFTEN_FROM_OTHERS.includes(importer?.manifest.metadataDomainType ?? ""),
  ).map(({ id }) => id),
);
