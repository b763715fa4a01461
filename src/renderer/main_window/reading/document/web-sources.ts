/** A web page on which a message rests. */
export interface WebSource {
  readonly url: string;
  readonly title: string;
}

export interface WebSources {
  /** Each once, those that the text refers to first. */
  readonly list: readonly WebSource[];
  /** Addresses by the keys that stand for them in the text. */
  readonly byKey: ReadonlyMap<string, string>;
}

/** How many are shown at first: a search may find dozens. */
export const FIRST_SOURCES = 5;

type Fields = Readonly<Record<string, unknown>>;

const NONE: WebSources = { list: [], byKey: new Map() };

/** The service adds it to the links in its answers. It would tell the site where its reader comes from. */
const REFERRER = /[?&]utm_source=chatgpt\.com$/;

/** What the importer noted about a message's embedded things tells the pages, too. */
export function readWebSources(entities: readonly Fields[]): WebSources {
  const pages = entities.flatMap(({ entity_type, entity_properties, placement }) => {
    const { source_url, title, citation_key: key } = (entity_properties ?? {}) as Fields;
    if (entity_type !== "Citation" || typeof source_url !== "string") return [];
    const url = source_url.replace(REFERRER, "");
    return { url, title: String(title || url), key, isCited: placement === "inline" };
  });
  if (pages.length === 0) return NONE;
  const list = new Map<string, WebSource>();
  for (const { url, title } of pages.toSorted((one, other) => Number(other.isCited) - Number(one.isCited))) {
    if (!list.has(url)) list.set(url, { url, title });
  }
  return {
    list: [...list.values()],
    byKey: new Map(pages.flatMap(({ key, url }) => (typeof key === "string" ? [[key, url]] : []))),
  };
}
