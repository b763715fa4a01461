/*
 * Holds one counter for each component category, all working on the record blocks of a tree. Files
 * are counted by their kind, and parts of a text by the highest of several counts, since the same
 * part can be written in markdown, with other signs or built into blocks. Small factories make
 * most counters, and the table at the end assigns them to their categories.
 */
import { countPattern, type ElementPattern } from "../inventory/count-elements.ts";
import { countMarkdownComponents } from "../inventory/count-markdown-components.ts";
import type { ComponentCategory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { countBuiltIn } from "./built-in-elements.ts";
import { tagsWithin } from "./compare-tags.ts";
import { findRecordBlocks } from "./find-record-blocks.ts";
import { type MediaKind, mediaFilesIn } from "./media-files.ts";
import { entityOf } from "./read-metadata.ts";
import { readRecordText } from "./read-record-text.ts";

type CountIn = (tree: BlockTree) => number;

/** How a text shows its parts depends on its source: in markdown, by other signs, or not at all. */
interface TextComponent {
  readonly markdown: keyof ReturnType<typeof countMarkdownComponents>;
  /**
   * Each entry is counted by itself and competes with the others. Spellings that should add up to
   * one count belong together in an inner array, as with "<ol" and "<ul".
   */
  readonly signs: readonly ElementPattern[];
  /**
   * Unlike the signs, these are added up, as with the six heading levels.
   */
  readonly builtIn: readonly string[];
}

const HEADING_LEVELS = [1, 2, 3, 4, 5, 6];

const countFiles =
  (wanted: MediaKind): CountIn =>
  (tree) =>
    findRecordBlocks(tree)
      .flatMap(mediaFilesIn)
      .filter(({ kind }) => kind === wanted).length;

const countInText =
  ({ markdown, signs, builtIn }: TextComponent): CountIn =>
  (tree) => {
    const records = findRecordBlocks(tree);
    const texts = records.map(readRecordText);
    const sumOver = (count: (text: string) => number) => texts.reduce((sum, text) => sum + count(text), 0);
    // The highest count is taken, not the sum, because a markdown link also holds a web address
    // and would count twice. With 4 markdown links, 6 addresses and none built in, the result is
    // 6.
    return Math.max(
      sumOver((text) => countMarkdownComponents(text)[markdown]),
      ...signs.map((pattern) => sumOver((text) => countPattern(text, pattern))),
      builtIn.reduce((sum, element) => sum + (countBuiltIn(element, records) ?? 0), 0),
    );
  };

/**
 * Takes the highest of the elements, not their sum as countInText does, so its arguments should be
 * rival counts of the same thing. An element that can't be counted gives 0.
 */
const countBuiltInOf =
  (...elements: readonly string[]): CountIn =>
  (tree) =>
    Math.max(...elements.map((element) => countBuiltIn(element, findRecordBlocks(tree)) ?? 0));

export const countImageComponents = countFiles("image");
export const countAudioComponents = countFiles("audio");
export const countVideoComponents = countFiles("video");
export const countFileComponents = countFiles("file");

/** For sources that don't tell pictures from other attachments. */
export const countAllFiles: CountIn = (tree) => findRecordBlocks(tree).flatMap(mediaFilesIn).length;

/** The highlights of a book are what counts of it. */
const countEntries: CountIn = (tree) => {
  const records = findRecordBlocks(tree);
  const highlights = records.flatMap(blocksOf).filter((node) => entityOf(node).type === "Highlight");
  // Zero highlights fall through to the number of records: 5 plain notes give 5, one book with 30
  // highlights gives 30. As soon as there is one highlight, the records themselves no longer
  // count.
  return highlights.length || records.length;
};

/**
 * Tags are distinct within a record but not across records, so one tag on 3 records counts 3
 * times.
 */
const countTags: CountIn = (tree) =>
  Math.max(
    findRecordBlocks(tree).reduce((sum, record) => sum + tagsWithin(record).length, 0),
    countBuiltInOf("hashtag", "hashtag_count")(tree),
  );

/**
 * The Record type asks for a counter for every category, so a new category won't compile until it
 * has one here.
 */
export const COMPONENT_COUNTERS: Readonly<Record<ComponentCategory, CountIn>> = {
  entries: countEntries,
  images: countImageComponents,
  videos: countVideoComponents,
  audio: countAudioComponents,
  attachments: countFileComponents,
  links: countInText({ markdown: "links", signs: ["<a ", "https?://"], builtIn: ["hyperlink", "url_count"] }),
  tables: countInText({ markdown: "tables", signs: ["<table"], builtIn: ["table"] }),
  code_blocks: countInText({
    markdown: "code_blocks",
    signs: [["<pre", "-en-codeblock"]],
    builtIn: ["code_count"],
  }),
  lists: countInText({ markdown: "lists", signs: [["<ol", "<ul"]], builtIn: ["list_item"] }),
  headings: countInText({
    markdown: "headings",
    signs: [HEADING_LEVELS.map((level) => `<h${level}`)],
    builtIn: HEADING_LEVELS.map((level) => `heading_${level}`),
  }),
  tags: countTags,
  mentions: countBuiltInOf("mention", "mention_count"),
};
