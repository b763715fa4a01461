/*
 * Turns one markdown text, with what the file system says about its file, into numbers by section.
 * Line ends are made alike first; then the sections read either the full text or the same text
 * without its code, depending on what they count. Nothing is kept between calls. A single file
 * already gets the shape of an analysis of many: flags are 0 or 1 and lists have one entry, so
 * that the analyses of several files can be added up field by field.
 */
import { protectFormulas } from "../../../../../../../shared/markdown/formulas.ts";
import { countWords } from "../../../../../libs/count-words.ts";
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { normalizeLineEndings } from "../../../shared/normalize-line-endings.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import { parseNoteDate } from "../source/parse-note-date.ts";
import { scanLinks } from "../source/scan-links.ts";
import { scanPictures } from "../source/scan-pictures.ts";
import { stripFrontmatter } from "../source/split-frontmatter.ts";
import { withoutCode } from "../source/without-code.ts";
import { type Counts, countEach, countMatches } from "./count-matches.ts";
import {
  analyzeCodeBlocks,
  countThematicBreaks,
  extractFooterDate,
  extractFrontmatter,
  extractHashtags,
  findLocalResourceRefs,
  parseFrontmatterKeys,
} from "./markdown-scanners.ts";

export interface MarkdownFileInfo {
  readonly relativePath: string;
  readonly filename: string;
  /**
   * Sizes and their buckets come from here, not from the length of the text.
   */
  readonly fileSizeBytes: number;
  /** ISO texts; none when the file system doesn't tell. */
  readonly fsCreatedAt?: string | undefined;
  readonly fsModifiedAt?: string | undefined;
}

/** What files hold, in numbers: what was imported is later compared with it. */
export type MarkdownSourceAnalysis = ReturnType<typeof analyzeMarkdownFile>;

/**
 * The dates are ISO texts. Spans, years, months and the missing count go by the created date
 * alone.
 */
interface Temporal {
  earliestCreated?: string | undefined;
  latestCreated?: string | undefined;
  earliestModified?: string | undefined;
  latestModified?: string | undefined;
  dateSpanDays: number;
  filesByYear: Counts;
  filesByMonth: Counts;
  missingDateCount: number;
  temporalSource: "frontmatter" | "content_footer" | "filesystem" | "none";
}

/** Larger notes were mostly written by a program. */
const OVERSIZED_THRESHOLD = 5_000_000;
/** Programs that export notes cut long titles. */
const TRUNCATED_FILENAME_PATTERN = /(?:…|\.{3}|~\d)\.(?:md|markdown)$/i;
/**
 * The whole key has to match, in any case: "date", "createdAt" and "Creation date" do, "dated"
 * doesn't.
 */
const CREATED_KEYS = /^(?:date|created|creat(?:ed|ion)[\s_-]?(?:at|on|date|time)|date[\s_-]?created)$/i;
/**
 * Takes "updated", "last_modified" or "date-modified", among others.
 */
const MODIFIED_KEYS =
  /^(?:(?:last[\s_-]?)?(?:modified|updated|edited)(?:[\s_-]?(?:at|on|date|time))?|date[\s_-]?(?:modified|updated))$/i;
/**
 * Needs a blank after one to six marks at the very start of a line, so "#c", " ## d" and seven
 * marks are no headings.
 */
const HEADING_LINE = /^(#{1,6})[^\S\n]/gm;
/** Up to the next blank line, markdown reads none of it. */
const HTML = /^ {0,3}<\/?[a-z][\w-]*(?![\w:@.-]).*(?:\n[^\S\n]*\S.*)*/gim;
/**
 * Has to stay in rising order, as the first limit above the size wins.
 */
const SIZE_BUCKETS = [
  [1e3, "under 1 KB"],
  [1e4, "1-10 KB"],
  [1e5, "10-100 KB"],
  [1e6, "100 KB-1 MB"],
] as const;

export function analyzeMarkdownFile(source: string, info: MarkdownFileInfo) {
  // In these patterns, each of these ends a line, but only a line feed is no blank: endless ones would be read again and again.
  const text = normalizeLineEndings(source).replace(/[\u2028\u2029]/g, "\n");
  // Pictures, links, headings and tags shown within code are not content, so what counts them gets
  // this text. What counts the code itself needs the full one.
  const read = withoutCode(text);
  return {
    version: 1,
    totalFiles: 1,
    totalWords: countTotalWords(text),
    export: { sourceMode: "directory", totalFileSizeBytes: info.fileSizeBytes, fileCount: 1 },
    temporal: collectTemporal(text, info),
    fileStructure: collectFileStructure(info),
    contentStructure: collectContentStructure(text, read),
    contentFeatures: collectContentFeatures(text, read),
    frontmatter: collectFrontmatter(text),
    embeddedResources: collectEmbeddedResources(read),
    dataQuality: collectDataQuality(text, read, info),
  };
}

/**
 * Properties at the top are no words of the note: with "title: A" above "Body text", the total is
 * 2.
 */
export const countTotalWords = (text: string): number => countWords(stripFrontmatter(text));

/**
 * A line feed at the end opens one more line: "a\n" has 2 lines, an empty text 0.
 */
export const countLines = (text: string): number => (text === "" ? 0 : countMatches(text, /\n/g) + 1);

/** By the level as text. */
export function countHeadings(text: string): Counts {
  // A line such as "# x = 1" within a formula, or one right below a tag, would otherwise count as
  // a heading. The line feed after a removed piece stays, so the next line still starts as one.
  const lines = protectFormulas(text).replace(HTML, "").matchAll(HEADING_LINE);
  return countEach(Array.from(lines, ([, marks = ""]) => String(marks.length)));
}

/**
 * Asks the properties, then the footer, then the file system. The first with a created date gives
 * both dates, so they never come from two sources; a modified date alone doesn't settle it and is
 * passed over.
 */
function collectTemporal(text: string, { fsCreatedAt, fsModifiedAt }: MarkdownFileInfo): Temporal {
  const keys = parseFrontmatterKeys(text);
  const fromKeys = { created: dateIn(keys, CREATED_KEYS), modified: dateIn(keys, MODIFIED_KEYS) };
  if (fromKeys.created) return toTemporal("frontmatter", fromKeys);
  const created = extractFooterDate(text, "Created at");
  if (created) {
    return toTemporal("content_footer", { created, modified: extractFooterDate(text, "Updated at") });
  }
  if (fsCreatedAt) return toTemporal("filesystem", { created: fsCreatedAt, modified: fsModifiedAt });
  return toTemporal("none", {});
}

function dateIn(keys: ReadonlyMap<string, string> = new Map(), wanted: RegExp): string | undefined {
  // The first fitting key with a readable date wins. One with an unreadable date doesn't end the
  // search.
  for (const [key, value] of keys) {
    // Quotes around a value are part of the text here and would get in the way of the date.
    const date = wanted.test(key) ? parseNoteDate(value.replace(/^["']|["']$/g, "")) : undefined;
    if (date) return date.toISOString();
  }
  return undefined;
}

function toTemporal(
  temporalSource: Temporal["temporalSource"],
  { created, modified }: { readonly created?: string | undefined; readonly modified?: string | undefined },
): Temporal {
  // With a single date, earliest and latest are the same and the span is 0; they part when files
  // are merged. Year and month are cut from the ISO text: "2021-05-06T07:08:00.000Z" gives "2021"
  // and "2021-05".
  return {
    earliestCreated: created,
    latestCreated: created,
    earliestModified: modified,
    latestModified: modified,
    dateSpanDays: 0,
    filesByYear: created ? { [created.slice(0, 4)]: 1 } : {},
    filesByMonth: created ? { [created.slice(0, 7)]: 1 } : {},
    missingDateCount: created ? 0 : 1,
    temporalSource,
  };
}

function collectFileStructure({ relativePath, filename, fileSizeBytes }: MarkdownFileInfo) {
  // Each slash is one folder: "a/b.md" has depth 1, "b.md" depth 0.
  const depth = countMatches(relativePath, /\//g);
  // Limits are exclusive: 999 bytes are "under 1 KB", 1000 are "1-10 KB". From 1,000,000 on, no
  // limit is left and the fallback applies.
  const bucket = SIZE_BUCKETS.find(([below]) => fileSizeBytes < below)?.[1] ?? "1 MB and more";
  // A name without an extension adds nothing to the extensions, as empty names are not counted.
  return {
    fileSizeStats: computeDistributionStats([fileSizeBytes]),
    fileSizeBuckets: { [bucket]: 1 } as Counts,
    maxDirectoryDepth: depth,
    filesByDepth: { [depth]: 1 } as Counts,
    fileExtensions: countEach([extractExtension(filename) ?? ""]),
    perFileSizeBytes: [fileSizeBytes],
  };
}

function collectContentStructure(text: string, read: string) {
  const body = stripFrontmatter(text);
  const words = countWords(body);
  const lines = countLines(body);
  // The properties have to go here too, or a line in them that starts with "# " would count as a
  // heading.
  const headingsByLevel = countHeadings(stripFrontmatter(read));
  // Counting the keys gives 1 for each level that occurs, however many headings it has, so the
  // merged sum is a number of files. The 0 keeps the depth of a text without headings from being
  // -Infinity.
  return {
    wordCountStats: computeDistributionStats([words]),
    lineCountStats: computeDistributionStats([lines]),
    headingsByLevel,
    filesWithHeadingLevel: countEach(Object.keys(headingsByLevel)),
    maxHeadingDepth: Math.max(0, ...Object.keys(headingsByLevel).map(Number)),
    perFileWordCounts: [words],
    perFileLineCounts: [lines],
  };
}

function collectContentFeatures(text: string, read: string) {
  const { count: codeBlocks, languages } = analyzeCodeBlocks(text);
  const images = countAll(scanPictures(read));
  const links = countAll(scanLinks(read, { kind: "link" }));
  // Counts the line of dashes below a table's header, one for each table. It must hold a bar,
  // which tells "|---|---|" from a plain "---".
  const tables = countMatches(text, /^(?=.*\|)[^\S\n]*\|?(?:[^\S\n]*:?-+:?[^\S\n]*(?:\||$))+[^\S\n]*$/gm);
  const items = countListItems(text);
  // Quoted lines that follow each other are one quote.
  const quotes = countMatches(text, /(?:^[^\S\n]*>.*\n?)+/gm);
  return {
    totalCodeBlocks: codeBlocks,
    filesWithCodeBlocks: Number(codeBlocks > 0),
    codeBlockLanguages: languages,
    totalImages: images,
    filesWithImages: Number(images > 0),
    totalLinks: links,
    filesWithLinks: Number(links > 0),
    totalTables: tables,
    filesWithTables: Number(tables > 0),
    totalUnorderedListItems: items.unordered,
    totalOrderedListItems: items.ordered,
    filesWithLists: Number(items.unordered + items.ordered > 0),
    totalBlockquotes: quotes,
    filesWithBlockquotes: Number(quotes > 0),
    totalThematicBreaks: countThematicBreaks(text),
    totalInlineCode: countMatches(text, /(?<!`)`[^`\n]+`(?!`)/g),
    filesWithBold: Number(/\*\*[^\s*][^*\n]*\*\*|__[^\s_][^_\n]*__/.test(text)),
    filesWithItalic: Number(/(?<![*\w])\*[^\s*][^*\n]*\*(?!\*)|(?<!\w)_[^\s_][^_\n]*_(?!\w)/.test(text)),
  };
}

/**
 * Goes through what is found without keeping it in a list.
 */
function countAll(found: Iterable<unknown>): number {
  let count = 0;
  for (const _ of found) count += 1;
  return count;
}

/**
 * The blank after the marker is required, so "**bold**" and "1.5" at the start of a line are no
 * items.
 */
const countListItems = (text: string) => ({
  unordered: countMatches(text, /^[^\S\n]*[-*+][^\S\n]/gm),
  ordered: countMatches(text, /^[^\S\n]*\d{1,9}[.)][^\S\n]/gm),
});

function collectFrontmatter(text: string) {
  const keys = extractFrontmatter(text);
  // A property written twice in one text counts once, so that merged numbers say how many files
  // have it.
  const propertyDistribution = countEach(new Set(Array.isArray(keys) ? keys : []));
  // Exactly one of with, without and invalid is 1 for a file.
  return {
    filesWithFrontmatter: Number(Array.isArray(keys)),
    filesWithoutFrontmatter: Number(keys === undefined),
    propertyDistribution,
    distinctPropertyCount: Object.keys(propertyDistribution).length,
    invalidFrontmatterCount: Number(keys === "invalid"),
  };
}

function collectEmbeddedResources(text: string) {
  const local = findLocalResourceRefs(text);
  const wikilinks = countMatches(text, /\[\[[^[\]\n]+\]\]/g);
  const hashtags = extractHashtags(text);
  return {
    filesWithLocalResources: Number(local.count > 0),
    totalLocalResourceRefs: local.count,
    localResourceExtensions: local.extensions,
    totalWikilinks: wikilinks,
    filesWithWikilinks: Number(wikilinks > 0),
    totalHashtags: hashtags.count,
    hashtagDistribution: hashtags.distribution,
    filesWithHashtags: Number(hashtags.count > 0),
  };
}

function collectDataQuality(text: string, read: string, { filename, fileSizeBytes }: MarkdownFileInfo) {
  // An empty text is blank too, so the counts below keep the two apart: "" is empty only, " \n" is
  // whitespace only, and neither is blamed for having no heading.
  const isEmpty = text === "";
  const isBlank = !/\S/.test(text);
  const hasFooter = extractFooterDate(text, "Created at") ?? extractFooterDate(text, "Updated at");
  // U+FFFD is what decoders put in place of bytes they can't read.
  return {
    emptyFileCount: Number(isEmpty),
    whitespaceOnlyCount: Number(isBlank && !isEmpty),
    oversizedFileCount: Number(fileSizeBytes > OVERSIZED_THRESHOLD),
    filesWithoutHeading: Number(!isBlank && !/^#{1,6}[^\S\n]/m.test(read)),
    filesWithMetadataFooter: Number(hasFooter !== undefined),
    encodingIssueCount: Number(text.includes("\uFFFD")),
    truncatedFilenameCount: Number(TRUNCATED_FILENAME_PATTERN.test(filename)),
  };
}
