import { cleanText } from "./clean-text.ts";

type Fields = Readonly<Record<string, unknown>>;

/** They tell of the site or of people, not of the page. */
const BESIDE_THE_PAGE: ReadonlySet<unknown> = new Set([
  "BreadcrumbList",
  "Corporation",
  "ImageObject",
  "NewsMediaOrganization",
  "Organization",
  "Person",
  "SiteNavigationElement",
  "WebSite",
]);

/** What a page tells of itself in JSON-LD. */
export class LinkedData {
  readonly #items: readonly Fields[];

  constructor(items: readonly unknown[]) {
    this.#items = items
      .flatMap((item) =>
        isFields(item) && Array.isArray(item["@graph"]) ? [item, ...item["@graph"]] : [item],
      )
      .filter(isFields)
      .filter((item) => !listOf(item["@type"]).some((type) => BESIDE_THE_PAGE.has(type)));
  }

  /** The first text under one of these names; of a thing, what it is called. */
  find(...names: readonly string[]): string | undefined {
    return this.#first(names, (value) => cleanText(isFields(value) ? value.name : value));
  }

  findImage(): string | undefined {
    const toUrl = (value: unknown) => (isFields(value) ? (value.url ?? value.contentUrl) : value);
    return this.#first(["image", "thumbnailUrl"], (value) => listOf(toUrl(value)).find(isText));
  }

  #first(names: readonly string[], read: (value: unknown) => string | undefined): string | undefined {
    for (const name of names) {
      for (const item of this.#items) {
        const text = listOf(item[name]).map(read).find(isText);
        if (text !== undefined) return text;
      }
    }
    return undefined;
  }
}

const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [value]);
