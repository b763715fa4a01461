import type { ChatGptMessage, MessageMetadata, WebPageRecord } from "./export-records.ts";

export interface CitedPage {
  readonly page: WebPageRecord;
  /** By which the text names it, such as "turn0search1". */
  readonly key: string | undefined;
}

type ContentReference = NonNullable<MessageMetadata["content_references"]>[number];

const KEY = /turn\d+[a-z]+\d+/g;

/** The web pages behind a reference of the text, in the order in which it names them. */
export function findCitedPages(reference: ContentReference): CitedPage[] {
  const pages = [reference, ...(reference.items ?? []).flatMap(withSupporting), ...(reference.sources ?? [])];
  const named = reference.matched_text?.match(KEY) ?? [];
  return pages
    .filter(({ url }) => url)
    .map((page, index) => ({ page, key: keyOf(page.refs?.[0]) ?? named[index] }));
}

/** The web pages that a message names, by the keys in its text. */
export function indexCitedPages({ metadata }: ChatGptMessage): ReadonlyMap<string, WebPageRecord> {
  const found = (metadata.search_result_groups ?? []).flatMap(({ entries }) =>
    (entries ?? []).map((page) => ({ page, key: keyOf(page.ref_id) })),
  );
  const cited = (metadata.content_references ?? []).flatMap(findCitedPages);
  return new Map([...found, ...cited].flatMap(({ key, page }) => (key && page.url ? [[key, page]] : [])));
}

/** A web page as the source of what a message says. */
export function describeWebPage({ title, url, pub_date, attribution, snippet }: WebPageRecord) {
  return {
    title: title || "Untitled",
    source_url: url || undefined,
    source_type: "article",
    publication_date: pub_date || undefined,
    publisher: attribution || undefined,
    notes: snippet || undefined,
  };
}

const withSupporting = (item: NonNullable<ContentReference["items"]>[number]): WebPageRecord[] => [
  item,
  ...(item.supporting_websites ?? []),
];

function keyOf(reference: NonNullable<WebPageRecord["refs"]>[number] | null | undefined): string | undefined {
  const { turn_index: turn, ref_type: type, ref_index: index } = reference ?? {};
  return typeof turn === "number" && type && typeof index === "number"
    ? `turn${turn}${type}${index}`
    : undefined;
}
