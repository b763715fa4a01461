/*
 * Holds the scanners that find properties, code blocks, breaks, local files, tags and footer
 * dates. Each takes a text and returns counts or values without keeping state. They work line by
 * line with patterns and expect line feeds as line ends.
 */
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import { parseNoteDate } from "../source/parse-note-date.ts";
import { type ScannedLink, scanLinks } from "../source/scan-links.ts";
import { splitFrontmatter } from "../source/split-frontmatter.ts";
import { type Counts, countEach, countMatches } from "./count-matches.ts";

const FENCE_LINE = /^[^\S\n]*```(.*)$/gm;
/**
 * The three or more marks may differ and have blanks between them.
 */
const BREAK_LINE = /^[^\S\n]*(?:[-*_][^\S\n]*){3,}$/gm;
const TAG_LINE = /^[^\S\n]*tags?[^\S\n]*\(?s?\)?:.*$/gim;
/**
 * Ends at the first other character: "#c++" gives "c".
 */
const HASHTAG = /#([a-z\d][\w-]*)/gi;
const HTML_IMAGE = /<img[^<>]+?src=["'](\.[^"'<>]+)["']/gi;
/** Programs that export notes put their dates below them. */
const FOOTER_CHARS = 1000;

/** The simple properties at the top of a text. */
export function parseFrontmatterKeys(text: string): ReadonlyMap<string, string> | undefined {
  const keys = new Map<string, string>();
  for (const line of splitFrontmatter(text)?.inner.split("\n") ?? []) {
    // The first colon splits, so "date: 2021-05-06 07:08" keeps its time. A line without one gets
    // an empty key and is dropped.
    const colon = line.indexOf(":");
    const key = line.slice(0, Math.max(0, colon)).trim();
    const value = line.slice(colon + 1).trim();
    if (key && value) keys.set(key, value);
  }
  return keys.size > 0 ? keys : undefined;
}

/** The names of all properties; "invalid" when what stands there is none. */
export function extractFrontmatter(text: string): readonly string[] | "invalid" | undefined {
  const inner = splitFrontmatter(text)?.inner.trim();
  if (inner === undefined) return undefined;
  // Indented lines don't match, so nested properties are left out.
  const keys = inner.split("\n").flatMap((line) => /^([a-z_][\w-]*)\s*:/i.exec(line)?.[1] ?? []);
  // Nothing between the marks is valid and has no names. Text without any colon, such as "only a
  // sentence", is invalid.
  return keys.length > 0 || inner === "" || inner.includes(":") ? keys : "invalid";
}

export function analyzeCodeBlocks(text: string): { readonly count: number; readonly languages: Counts } {
  const languages: string[] = [];
  let isInside = false;
  for (const [, info = ""] of text.matchAll(FENCE_LINE)) {
    // Fences open and close in turn. "```js x y", "```", "```", "```python" are two blocks, js and
    // plaintext, as the last line closes the second.
    if (!isInside) languages.push(info.trim().split(/\s/, 1)[0] || "plaintext");
    isInside = !isInside;
  }
  return { count: languages.length, languages: countEach(languages) };
}

export function countThematicBreaks(text: string): number {
  // A first line of "---" opens properties and is no break. Then the body alone counts, and if the
  // properties never end, the result is 0.
  if (!/^[^\S\n]*---[^\S\n]*(?:\n|$)/.test(text)) return countMatches(text, BREAK_LINE);
  return countMatches(splitFrontmatter(text.trimStart())?.body ?? "", BREAK_LINE);
}

export function findLocalResourceRefs(text: string): { readonly count: number; readonly extensions: Counts } {
  const links = [...scanLinks(text, { kind: "image", allowsBrackets: true })];
  links.push(...scanLinks(text, { kind: "link", allowsBrackets: true }));
  // Paths have to start with a dot: "./x.png" counts, "x.png" and web addresses don't.
  const paths = links.map(({ target }: ScannedLink) => target).filter((path) => /^\../s.test(path));
  for (const [, path = ""] of text.matchAll(HTML_IMAGE)) paths.push(path);
  return {
    count: paths.length,
    extensions: countEach(paths.map((path) => extractExtension(path.replace(/[?#].*$/s, "")) ?? "")),
  };
}

export function extractHashtags(text: string): { readonly count: number; readonly distribution: Counts } {
  const tags = (text.match(TAG_LINE) ?? []).flatMap((line) =>
    Array.from(line.matchAll(HASHTAG), ([, name = ""]) => name),
  );
  return { count: tags.length, distribution: countEach(tags) };
}

/** What a line below the text says, such as "Created at: 2023-09-12". */
export function extractFooterDate(text: string, label: string): string | undefined {
  // The label becomes part of a pattern as it is, so it must hold no special characters.
  const footer = text.slice(-FOOTER_CHARS);
  const [, date] = new RegExp(`^[\\s>*_-]*${label}[*_]*:?[*_\\s]*([^*_\\n]+)`, "im").exec(footer) ?? [];
  return parseNoteDate(date)?.toISOString();
}
