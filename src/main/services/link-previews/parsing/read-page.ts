import { type CheerioAPI, load } from "cheerio";
import type {
  ExtractionMethod,
  LinkPreview,
  LinkPreviewImage,
} from "../../../../../shared/link-previews/link-preview.ts";
import { cleanText, firstText, resolvePageUrl } from "./clean-text.ts";
import { LinkedData } from "./linked-data.ts";
import { collectJsonLd, collectLinkRels, collectMeta, collectOpenGraphImages } from "./page-tags.ts";
import { type Scraped, type ScrapedName, scrapePage } from "./scrape-page.ts";

export interface PageToRead {
  readonly html: string;
  /** Where it was found, after all redirects. */
  readonly url: string;
  readonly includeRawMetadata?: boolean | undefined;
}

type PageFact = "description" | "siteName" | "publisher" | "author" | "type" | "lang" | "image" | "favicon";

export interface PageReading extends Pick<LinkPreview, PageFact | "rawMetadata"> {
  readonly title: string;
  /** The addresses that the page gives itself, the best one first. Nobody has looked yet where they lead. */
  readonly canonicalCandidates: readonly string[];
  readonly extractionMethod: ExtractionMethod;
}

const LONGEST_DESCRIPTION = 600;
const SHORTEST_PARAGRAPH = 60;
const ALL_NAMES: readonly ScrapedName[] = [
  "title",
  "description",
  "url",
  "publisher",
  "author",
  "lang",
  "image",
  "logo",
];

/** Finds out what a page says of itself. */
export async function readPage({ html, url, includeRawMetadata }: PageToRead): Promise<PageReading> {
  const $ = load(html, { baseURI: url });
  const entries = collectMeta($);
  const meta = Map.groupBy(entries, ([key]) => key);
  const metaText = (...keys: readonly string[]) => firstText(...keys.map((key) => meta.get(key)?.[0]?.[1]));
  const links = collectLinkRels($);
  const jsonLd = collectJsonLd($);
  const data = new LinkedData(jsonLd);

  const declared = {
    title: metaText("og:title", "twitter:title") ?? data.find("headline", "name"),
    description: metaText("og:description", "twitter:description", "description") ?? data.find("description"),
    author: metaText("author", "article:author"),
    image: findDeclaredImage(entries, meta.get("twitter:image")?.[0]?.[1], data, url),
    logo: findIcon(links, url),
  };
  const lacking = ALL_NAMES.filter((name) => !(name in declared) || !declared[name as keyof typeof declared]);
  const scraped = await scrapePage($, url, includeRawMetadata ? ALL_NAMES : lacking);

  const title =
    declared.title ??
    firstText(scraped.title, $("title").first().text(), $("h1").first().text()) ??
    new URL(url).hostname;
  const description = declared.description ?? firstText(scraped.description, findParagraph($));
  const image = declared.image ?? toScrapedImage(scraped, url);
  const favicon = declared.logo ?? resolvePageUrl(scraped.logo, url);
  const siteName = metaText("og:site_name", "application-name") ?? cleanText(scraped.publisher);
  return {
    title,
    description: cleanText(description, LONGEST_DESCRIPTION),
    siteName,
    publisher: cleanText(scraped.publisher) ?? data.find("publisher") ?? siteName,
    author: declared.author ?? cleanText(scraped.author) ?? data.find("author"),
    type: metaText("og:type") ?? data.find("@type"),
    lang: firstText(scraped.lang, $("html").attr("lang")) ?? metaText("og:locale"),
    image,
    favicon: favicon === undefined ? undefined : { sourceUrl: favicon },
    canonicalCandidates: [meta.get("og:url")?.[0]?.[1], links.get("canonical")?.[0], scraped.url]
      .map((candidate) => resolvePageUrl(candidate, url))
      .filter((candidate) => candidate !== undefined),
    extractionMethod: detectExtractionMethod(new Set(meta.keys()), jsonLd, image, title, description),
    ...(includeRawMetadata && {
      rawMetadata: {
        scraper: scraped,
        meta: toRecord(meta, ([, content]) => content),
        links: toRecord(links, (href) => href),
        jsonLd,
      },
    }),
  };
}

export function detectExtractionMethod(
  metaKeys: ReadonlySet<string>,
  jsonLd: readonly unknown[],
  image: LinkPreviewImage | undefined,
  title: string | undefined,
  description: string | undefined,
): ExtractionMethod {
  const isFrom = (source: string, prefix: string) =>
    image?.source === source || metaKeys.has(`${prefix}:title`) || metaKeys.has(`${prefix}:description`);
  if (isFrom("opengraph", "og")) return "opengraph";
  if (isFrom("twitter", "twitter")) return "twitter";
  if (!title && !description && !image) return "fallback";
  return jsonLd.length > 0 ? "jsonld" : "html";
}

function findDeclaredImage(
  entries: ReturnType<typeof collectMeta>,
  twitterImage: string | undefined,
  data: LinkedData,
  pageUrl: string,
): LinkPreviewImage | undefined {
  const [image] = collectOpenGraphImages(entries, pageUrl);
  if (image) return image;
  return toImage(twitterImage, "twitter", pageUrl) ?? toImage(data.findImage(), "jsonld", pageUrl);
}

function toScrapedImage(scraped: Scraped, pageUrl: string): LinkPreviewImage | undefined {
  return toImage(scraped.image, "html", pageUrl);
}

function toImage(value: unknown, source: string, pageUrl: string): LinkPreviewImage | undefined {
  const sourceUrl = resolvePageUrl(value, pageUrl);
  return sourceUrl === undefined ? undefined : { sourceUrl, source };
}

function findIcon(links: ReadonlyMap<string, readonly string[]>, pageUrl: string): string | undefined {
  const [first] = ["apple-touch-icon", "icon", "shortcut icon"].flatMap((rel) => links.get(rel)?.[0] ?? []);
  return resolvePageUrl(first, pageUrl);
}

/** The first paragraph that is more than a line of a menu. */
function findParagraph($: CheerioAPI): string | undefined {
  for (const paragraph of $("p").toArray()) {
    const text = cleanText($(paragraph).text());
    if (text && text.length >= SHORTEST_PARAGRAPH) return text;
  }
  return undefined;
}

function toRecord<Entry>(
  map: ReadonlyMap<string, readonly Entry[]>,
  read: (entry: Entry) => string,
): Record<string, string[]> {
  return Object.fromEntries([...map].map(([key, entries]) => [key, entries.map(read)]));
}
