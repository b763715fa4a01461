import { type AnnotatedText, BLOCK_MARKER } from "../../../../shared/reading/annotated-text.ts";
import { isRecord, type PlainRecord } from "../../../../shared/values.ts";
import { findMatches } from "./find-matches.ts";

export interface ContentElement {
  /** Structure, an embedded object, or formatting of running text. */
  readonly kind: "block" | "object" | "mark";
  readonly type: string;
  readonly attributes: Readonly<Record<string, unknown>>;
  readonly children: ContentNode[];
}

export type ContentNode = string | ContentElement;

interface Mark {
  readonly type: string;
  readonly start: number;
  readonly end: number;
  readonly attributes: ContentElement["attributes"];
}

/** A marker of the source itself, which stood for an attachment. */
const ESCAPED_MARKER = "\\uFFFC";
/** More than anybody reads; what is deeper stays on the deepest level. */
const MAX_DEPTH = 16;
/** Text behind a block that ended: it belongs to what lies around both. */
const LOOSE_TEXT = "text";
const CODE_TYPES: ReadonlySet<string> = new Set(["fence", "code_block"]);
/** An address in them is no further link. */
const UNLINKED_TYPES: ReadonlySet<string> = new Set(["link", "code_inline"]);
const PLAIN_ADDRESS = "plain_address";
const SEARCH_MATCH = "search_match";
/** They turn the direction of the letters, so that a text can pretend to be another one. */
const OVERRIDES = /[\u202A-\u202E]/g;
const PUNCTUATION = ".,:;!?*_~";
const ADDRESS = /\bhttps?:\/\/[^\s<>"'`{}|\\^\uFFFC]+/gi;
/** How their source begins, which follows them in the text. An attribute without a value repeats its name there. */
const SOURCES: ReadonlyMap<string, RegExp> = new Map([
  ["transclusion", /\(\([\w-]+\)\)|!\[\[[^\]\uFFFC]+\]\]|\{\{[^}\uFFFC]+\}\}/y],
  ["roam_component", /\{\{(?:[^}\uFFFC]|\}(?!\}))+\}{2,}/y],
  ["roam_attribute", /[^:\uFFFC]+:: (?=\s*(?:\uFFFC|$))/y],
]);
const NO_ATTRIBUTES = {};

/**
 * Puts the flat annotations of a text into each other. Whatever the stored annotations are like, all of the text is
 * shown, in its order.
 */
export function toContentTree({ text, blocks, marks }: AnnotatedText, highlight = ""): ContentNode[] {
  const writer = new TreeWriter(text, [...readMarks(marks), ...findMarks(text, highlight)]);
  for (let marker = text.indexOf(BLOCK_MARKER), index = 0; marker >= 0; index += 1) {
    const block = blocks[index];
    writer.writeUpTo(marker, !block?.selfClosing);
    writer.open(block?.type ? block : undefined);
    marker = text.indexOf(BLOCK_MARKER, marker + 1);
  }
  writer.writeUpTo(text.length, true);
  return writer.root;
}

/** A file that belongs to a text but stands nowhere in it: the tree leaves it out. */
export const isAttachment = (block: unknown): boolean =>
  isRecord(block) &&
  block.type === "media" &&
  isRecord(block.attributes) &&
  block.attributes.source === "metadata";

export const withoutOverrides = (text: string): string => text.replace(OVERRIDES, "");

/** All text below a node. */
export const textOf = (node: ContentNode): string =>
  typeof node === "string" ? node : node.children.map(textOf).join("");

/** Whether a line can hold it. */
export const isRunningText = (node: ContentNode): boolean =>
  typeof node === "string" || (node.kind === "mark" && node.children.every(isRunningText));

class TreeWriter {
  readonly root: ContentNode[] = [];
  readonly #text: string;
  /** By their beginnings, outer ones first. */
  readonly #marks: readonly Mark[];
  #nextMark = 0;
  #openMarks: Mark[] = [];
  readonly #openBlocks: ContentElement[] = [];
  readonly #markOf = new WeakMap<ContentElement, Mark>();
  #at = 0;

  constructor(text: string, marks: readonly Mark[]) {
    this.#text = text;
    this.#marks = marks.toSorted(
      (one, other) =>
        one.start - other.start ||
        Number(one.type === PLAIN_ADDRESS) - Number(other.type === PLAIN_ADDRESS) ||
        other.end - one.end,
    );
  }

  open(block: PlainRecord | undefined): void {
    if (block && !isAttachment(block)) this.#openBlock(block);
    this.#at += 1;
  }

  #openBlock(block: PlainRecord): void {
    const depth = Array.isArray(block.parents) ? block.parents.length : 0;
    this.#openBlocks.length = Math.min(depth, this.#openBlocks.length, MAX_DEPTH);
    if (block.type === LOOSE_TEXT) return;
    const element: ContentElement = {
      kind: block.selfClosing ? "object" : "block",
      type: String(block.type),
      attributes: isRecord(block.attributes) ? block.attributes : NO_ATTRIBUTES,
      children: [],
    };
    if (block.selfClosing) {
      // The value of an attribute may begin with a link, which its name is no part of.
      if (element.type !== "roam_attribute") this.#followMarks();
      this.#add(element);
      this.#takeSource(element);
    } else {
      (this.#openBlocks.at(-1)?.children ?? this.root).push(element);
      this.#openBlocks.push(element);
    }
  }

  /** It isn't shown beside what it stands for. */
  #takeSource({ type, children }: ContentElement): void {
    const pattern = SOURCES.get(type);
    if (!pattern) return;
    pattern.lastIndex = this.#at + 1;
    const [source = ""] = pattern.exec(this.#text) ?? [];
    children.push(source);
    this.#at += source.length;
  }

  /** White space before the next block or the end means nothing, but in code. */
  writeUpTo(end: number, isEndOfText: boolean): void {
    const isCode = this.#isInCode();
    const written = this.#text.slice(this.#at, end);
    const kept = this.#at + (isEndOfText && !isCode ? written.trimEnd() : written).length;
    while (this.#at < kept) {
      this.#followMarks();
      const nextMark = this.#marks[this.#nextMark]?.start ?? kept;
      const pieceEnd = Math.min(kept, nextMark, ...this.#openMarks.map((mark) => mark.end));
      this.#add(this.#readable(this.#text.slice(this.#at, pieceEnd), isCode));
      this.#at = pieceEnd;
    }
    this.#at = end;
  }

  #readable(text: string, isCode: boolean): string {
    const isLink = this.#openMarks.some(({ type }) => type === "link");
    const honest = isLink ? withoutOverrides(text) : text;
    return isCode ? honest : honest.replaceAll(ESCAPED_MARKER, "");
  }

  /** Text and objects outside of all blocks get a paragraph of their own. */
  #innermost(): ContentElement {
    const innermost = this.#openBlocks.at(-1);
    if (innermost) return innermost;
    const paragraph: ContentElement = {
      kind: "block",
      type: "paragraph",
      attributes: NO_ATTRIBUTES,
      children: [],
    };
    this.root.push(paragraph);
    this.#openBlocks.push(paragraph);
    return paragraph;
  }

  #followMarks(): void {
    this.#openMarks = this.#openMarks.filter(({ end }) => end > this.#at);
    for (let mark = this.#marks[this.#nextMark]; mark && mark.start <= this.#at; ) {
      if (mark.type === "hardbreak") this.#add("\n");
      else if (mark.end > this.#at && this.#mayOpen(mark)) this.#openMarks.push(mark);
      this.#nextMark += 1;
      mark = this.#marks[this.#nextMark];
    }
  }

  #mayOpen({ type }: Mark): boolean {
    if (this.#openMarks.length >= MAX_DEPTH) return false;
    if (this.#isInCode()) return type === SEARCH_MATCH;
    return type !== PLAIN_ADDRESS || !this.#openMarks.some((mark) => UNLINKED_TYPES.has(mark.type));
  }

  #isInCode(): boolean {
    return this.#openBlocks.some(({ type }) => CODE_TYPES.has(type));
  }

  /** Goes on with the marks that the text before it has already opened. */
  #add(node: ContentNode): void {
    let siblings = this.#innermost().children;
    for (const mark of this.#openMarks) {
      const last = siblings.at(-1);
      if (typeof last === "object" && this.#markOf.get(last) === mark) {
        siblings = last.children;
      } else {
        const { type, attributes } = mark;
        const element: ContentElement = { kind: "mark", type, attributes, children: [] };
        this.#markOf.set(element, mark);
        siblings.push(element);
        siblings = element.children;
      }
    }
    siblings.push(node);
  }
}

function readMarks(marks: readonly PlainRecord[]): Mark[] {
  return marks.flatMap((mark) => {
    const range = /^[[(](\d+)\.\.(\d+)[\])]$/.exec(String(mark.range));
    if (!range) return [];
    return {
      type: String(mark.type),
      start: Number(range[1]),
      end: Number(range[2]),
      attributes: isRecord(mark.attributes) ? mark.attributes : NO_ATTRIBUTES,
    };
  });
}

/** What no importer marks: plain addresses, and what the user looks for. */
function findMarks(text: string, highlight: string): Mark[] {
  const addresses = text.includes("://")
    ? Array.from(text.matchAll(ADDRESS), ({ 0: found, index }) => {
        const url = withoutPunctuation(found);
        return { type: PLAIN_ADDRESS, start: index, end: index + url.length, attributes: { url } };
      })
    : [];
  const matches = findMatches(text, highlight).map((match) => ({
    type: SEARCH_MATCH,
    ...match,
    attributes: NO_ATTRIBUTES,
  }));
  return [...addresses, ...matches];
}

/** A sentence may end behind an address, and brackets may stand around it. */
function withoutPunctuation(address: string): string {
  const signs = address.includes("(") ? PUNCTUATION : `${PUNCTUATION})`;
  let end = address.length;
  while (signs.includes(address[end - 1]!)) end -= 1;
  return address.slice(0, end);
}
