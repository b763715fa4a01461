import type { CheerioAPI } from "cheerio";
import createScraper, { type MetascraperOptions } from "metascraper";
import readAuthor from "metascraper-author";
import readDescription from "metascraper-description";
import readImage from "metascraper-image";
import readLang from "metascraper-lang";
import readLogo from "metascraper-logo";
import readPublisher from "metascraper-publisher";
import readTitle from "metascraper-title";
import readUrl from "metascraper-url";

const RULES = [
  readAuthor(),
  readDescription(),
  readImage(),
  readLang(),
  readLogo(),
  readPublisher(),
  readTitle(),
  readUrl(),
];

export type ScrapedName =
  "title" | "description" | "url" | "publisher" | "author" | "lang" | "image" | "logo";

export type Scraped = { readonly [Name in ScrapedName]?: string | null };

const scrape = createScraper(RULES);

/** Looks for these facts wherever pages are known to have them, which takes about as long as reading the page. */
export function scrapePage($: CheerioAPI, url: string, names: Iterable<ScrapedName>): Promise<Scraped> {
  // The scraper has a copy of the library of its own, of the same version.
  const htmlDom = $ as unknown as NonNullable<MetascraperOptions["htmlDom"]>;
  return scrape({ htmlDom, url, validateUrl: false, pickPropNames: new Set(names) });
}
