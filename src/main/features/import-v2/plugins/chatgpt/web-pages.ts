import type { ChatGptMessage, MessageMetadata, WebPageRecord } from "./export-records.ts";
import { textPartsOf } from "./message-parts.ts";

/** A web page on which a message rests. */
export interface CitedPage {
  readonly page: WebPageRecord;
  /** By which the text names it, such as "turn0search1". */
  readonly key: string | undefined;
}

type ContentReference = NonNullable<MessageMetadata["content_references"]>[number];

const KEYS = /turn\d+[a-z]+\d+|\d+†[^【】]+/g;
/** As in "【13†source】". */
const NUMBERED_PAGES = /(?<=【)\d+†[^【】]+(?=】)/g;

/** The pages behind a reference of the text, in the order in which it names them. */
export function findCitedPages(reference: ContentReference): CitedPage[] {
  const items = (reference.items ?? []).flatMap((item) => [item, ...(item.supporting_websites ?? [])]);
  const keys = reference.matched_text?.match(KEYS) ?? [];
  return [reference, ...items, ...(reference.sources ?? [])]
    .filter(({ url }) => url)
    .map((page, index) => ({ page, key: keyOf(page.refs?.[0]) ?? keys[index] }));
}

/** Older texts name each of their pages by a mark, in the order of the citations. */
export function findOldMarks({ content, metadata }: ChatGptMessage): readonly string[] {
  const marks = textPartsOf(content.parts).flatMap((text) => text.match(NUMBERED_PAGES) ?? []);
  return marks.length === metadata.citations?.length ? marks : [];
}

export function keyOf(reference: WebPageRecord["ref_id"]): string | undefined {
  const { turn_index: turn, ref_type: type, ref_index: index } = reference ?? {};
  return typeof turn === "number" && type && typeof index === "number"
    ? `turn${turn}${type}${index}`
    : undefined;
}

/** A page as the source of what a message says. */
export function describePage({ page, key }: CitedPage) {
  const { title, url, pub_date, attribution, snippet } = page;
  return {
    title: title || "Untitled",
    source_url: url || undefined,
    source_type: "article",
    publication_date: pub_date || undefined,
    publisher: attribution || undefined,
    notes: snippet || undefined,
    citation_key: key,
  };
}
