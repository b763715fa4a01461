import type { CheerioAPI } from "cheerio";
import type { LinkPreviewImage } from "../../../../../shared/link-previews/link-preview.ts";
import { cleanText, resolvePageUrl } from "./clean-text.ts";

type MetaEntry = readonly [key: string, content: string];

/** What the meta elements say, in their order. */
export function collectMeta($: CheerioAPI): MetaEntry[] {
  return $("meta[content]")
    .toArray()
    .flatMap(({ attribs }) => {
      const keys = new Set([attribs.property, attribs.name].map((key) => key?.trim().toLowerCase()));
      return [...keys].flatMap((key): MetaEntry[] => (key ? [[key, attribs.content ?? ""]] : []));
    });
}

/** Where links of each kind lead. */
export function collectLinkRels($: CheerioAPI): Map<string, string[]> {
  const links = new Map<string, string[]>();
  for (const { attribs } of $("link[rel][href]").toArray()) {
    const href = attribs.href?.trim();
    const rel = attribs.rel?.trim().toLowerCase();
    if (!href || !rel) continue;
    for (const key of [...rel.split(/\s+/), rel]) links.set(key, [...(links.get(key) ?? []), href]);
  }
  return links;
}

/** What the page tells search engines in JSON. What can't be read is passed over. */
export function collectJsonLd($: CheerioAPI): unknown[] {
  return $('script[type="application/ld+json"]')
    .toArray()
    .flatMap((script) => {
      try {
        return JSON.parse($(script).text().trim());
      } catch {
        return [];
      }
    });
}

/** Each picture is named by one entry, and described by those after it. */
export function collectOpenGraphImages(meta: readonly MetaEntry[], pageUrl: string): LinkPreviewImage[] {
  const images: LinkPreviewImage[] = [];
  let current: LinkPreviewImage | undefined;
  for (const [key, content] of meta) {
    if (key === "og:image" || key === "og:image:url") {
      const sourceUrl = resolvePageUrl(content, pageUrl);
      current = sourceUrl === undefined ? undefined : { sourceUrl, source: "opengraph" };
      if (current) images.push(current);
    } else if (current) {
      Object.assign(current, readImageProperty(key, content, pageUrl));
    }
  }
  return images;
}

function readImageProperty(key: string, content: string, pageUrl: string): Partial<LinkPreviewImage> {
  const [name, value] = ((): [keyof LinkPreviewImage, string | number | undefined] | [] => {
    if (key === "og:image:secure_url") return ["sourceUrl", resolvePageUrl(content, pageUrl)];
    if (key === "og:image:width") return ["width", toSize(content)];
    if (key === "og:image:height") return ["height", toSize(content)];
    if (key === "og:image:alt") return ["alt", cleanText(content)];
    if (key === "og:image:type") return ["mimeType", cleanText(content)];
    return [];
  })();
  return name === undefined || value === undefined ? {} : { [name]: value };
}

function toSize(content: string): number | undefined {
  const size = Number.parseInt(content, 10);
  return size > 0 && Number.isSafeInteger(size) ? size : undefined;
}
