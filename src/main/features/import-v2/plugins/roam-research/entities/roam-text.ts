import { ROAM_TAG } from "../../../../../../../shared/markdown/roam-tag.ts";
import { countWords } from "../../../../../libs/count-words.ts";
import { enclosureFinder, forwardSearch, patternFinder } from "../../../parsing/roam/find-syntax.ts";
import { parseRoamComponent } from "../../../parsing/roam/roam-component-pass.ts";

export interface RoamLinks {
  readonly pageLinks: readonly string[];
  readonly blockRefs: readonly string[];
}

export interface RoamImage {
  readonly uri: string;
  readonly alt: string;
}

export interface RoamComponentText {
  /** In lower case, as "youtube" or "todo". */
  readonly kind: string;
  /** What stands behind its colon. */
  readonly value: string | null;
}

/** What a text of Roam holds; each link and tag once. */
export interface RoamText extends RoamLinks {
  readonly tags: readonly string[];
  /** Tags in brackets count as links, too. */
  readonly hasLink: boolean;
  readonly images: readonly RoamImage[];
  readonly components: readonly RoamComponentText[];
  readonly codeBlockCount: number;
  readonly wordCount: number;
}

/**
 * Keeps what stands between the signs and drops the whole match.
 */
const takeInner = (_: string, inner?: string) => inner;
const findPageNames = enclosureFinder({ open: "[[", close: "]]", end: /\]/g }, takeInner);
const findBlockUids = enclosureFinder({ open: "((", close: "))", end: /\)/g }, takeInner);
const findWideTags = enclosureFinder({ open: "#[[", close: "]]", end: /\]/g }, takeInner);
const findComponents = enclosureFinder({ open: "{{", close: "}}", end: /\}\}|\n/g }, takeInner);

const findSingleWordTags = patternFinder(ROAM_TAG, takeInner);

/** Most texts hold none of the signs that mean anything to Roam. */
const SIGNS = /[[({#`]/;
/**
 * Spreading it copies the fields, but not the lists: these are shared by the results of plain
 * texts, so nobody may change them.
 */
const PLAIN_TEXT = {
  pageLinks: [],
  blockRefs: [],
  tags: [],
  hasLink: false,
  images: [],
  components: [],
  codeBlockCount: 0,
};

export function readRoamText(text: string): RoamText {
  return { ...(SIGNS.test(text) ? readSyntax(text) : PLAIN_TEXT), wordCount: countWords(text) };
}

function readSyntax(text: string): Omit<RoamText, "wordCount"> {
  const links = extractRoamLinks(text);
  const wideTags = findWideTags(text).map(({ result }) => result);
  // Wide tags come before single words, wherever they stand in the text.
  const singleWordTags = text.includes("#") ? findSingleWordTags(text).map(({ result }) => result) : [];
  // Code blocks are counted as pairs of fences: three fences split the text into four parts, and 3
  // / 2 rounded down is one block, so an open fence at the end doesn't count.
  return {
    ...links,
    tags: distinct([...wideTags, ...singleWordTags]),
    hasLink: links.pageLinks.length + links.blockRefs.length + wideTags.length > 0,
    images: findImages(text),
    components: findComponents(text).map(({ result }) => {
      const { componentType, componentValue } = parseRoamComponent(result);
      return { kind: componentType.toLowerCase(), value: componentValue };
    }),
    codeBlockCount: Math.floor((text.split("```").length - 1) / 2),
  };
}

export function extractRoamLinks(text: string): RoamLinks {
  // "#[[wide tag]]" holds "[[" as well, but belongs to the tags. At the start of the text there is
  // no sign before it, the comparison is with undefined, and the link stays.
  const pageNames = findPageNames(text).filter(({ start }) => text[start - 1] !== "#");
  return {
    pageLinks: distinct(pageNames.map(({ result }) => result)),
    blockRefs: distinct(findBlockUids(text).map(({ result }) => result)),
  };
}

/** Each stands on one line, as "![alt](uri)". */
function findImages(text: string): readonly RoamImage[] {
  // Both searches are asked at places that don't go back, since start moves on with each round.
  const images: RoamImage[] = [];
  const findAltEnd = forwardSearch(text, /\]\(|\n/g);
  const findUriEnd = forwardSearch(text, /[)\n]/g);
  let start = text.indexOf("![");
  while (start >= 0) {
    // In "![x](y.png)", start is 0, altEnd 3 and uriEnd 10, which gives "x" and "y.png".
    const altEnd = findAltEnd(start + 2);
    // If the line ends before "](", uriEnd stays on the line break, which isn't ")", so there is
    // no picture.
    const uriEnd = text[altEnd] === "]" ? findUriEnd(altEnd + 2) : altEnd;
    const isImage = text[uriEnd] === ")";
    if (isImage) images.push({ alt: text.slice(start + 2, altEnd), uri: text.slice(altEnd + 2, uriEnd) });
    // After a picture the search goes on from its end; after a failure just behind the "![", so
    // that a picture further on is still found.
    start = text.indexOf("![", isImage ? uriEnd : start + 2);
  }
  return images;
}

/**
 * A set keeps the order in which the texts first came.
 */
const distinct = (texts: readonly string[]): readonly string[] => [...new Set(texts)];
