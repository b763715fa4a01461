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

/** What a text refers to, and what a search found for it. */
const PAGE_SUBTYPES: ReadonlySet<unknown> = new Set(["claude-citation", "claude-knowledge"]);

/** What the importer noted about a message's embedded things tells the pages, too. */
export function readWebSources(entities: readonly Fields[]): WebSources {
  const pages = entities.flatMap(({ entity_type, entity_subtype, entity_properties, placement }) => {
    const { source_url, title, citation_key: key, ...properties } = (entity_properties ?? {}) as Fields;
    const isPage = entity_type === "Citation" || PAGE_SUBTYPES.has(entity_subtype);
    const address = source_url ?? properties.url;
    if (!isPage || typeof address !== "string") return [];
    const url = address.replace(REFERRER, "");
    const isCited = placement === "inline" || entity_subtype === "claude-citation";
    return { url, title: String(title || url), key, isCited };
  });
  if (pages.length === 0) return NONE;
  const list = new Map<string, WebSource>();
  for (const { url, title } of pages.toSorted((one, other) => Number(other.isCited) - Number(one.isCited))) {
    // Only what was found tells its title.
    const isUntitled = list.get(url)?.title === url;
    if (!list.has(url) || isUntitled) list.set(url, { url, title });
  }
  return {
    list: [...list.values()],
    byKey: new Map(pages.flatMap(({ key, url }) => (typeof key === "string" ? [[key, url]] : []))),
  };
}
