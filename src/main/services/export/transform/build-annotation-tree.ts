/*
 * Turns a text in which markers stand for blocks, together with flat lists of blocks and marks,
 * into nested nodes. The text is walked once from left to right: what precedes a marker goes into
 * the innermost open block, then the next block record is taken for that marker. Marks are sorted
 * beforehand and wrapped around each piece as it is written, so that one which crosses a block or
 * another mark becomes several nodes. The methods share one cursor, #at, which only moves forward.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import {
  BLOCK_MARKER,
  ESCAPED_BLOCK_MARKER,
  vendorAnnotationType,
} from "../../../features/import-v2/parsing/annotation-types.ts";
import type { AnnotationChild, AnnotationNode } from "./annotation-node.ts";
import { attributesOf, parseRange } from "./annotation-records.ts";
import { canonicalAnnotationType } from "./annotation-vocabulary.ts";
import { numberIn } from "./rules/rule-basics.ts";
import type { AnnotationAttributes } from "./transform-rule.ts";

/**
 * Start and end are offsets into the text with its markers, and the end is exclusive.
 */
interface Mark {
  readonly start: number;
  readonly end: number;
  readonly type: string;
  readonly record: PlainRecord;
}

const HARD_BREAK = vendorAnnotationType("hardbreak");
const ORDERED_LIST = vendorAnnotationType("ordered_list");
const LIST_TYPES = new Set([ORDERED_LIST, vendorAnnotationType("bullet_list")]);
const LIST_ITEM = vendorAnnotationType("list_item");
const SLICE = vendorAnnotationType("slice");
/** What they stand for follows them in the text, as their source wrote it. */
const SOURCED_TYPES = new Set(["transclusion", "roam_component"].map(vendorAnnotationType));
const ROAM_ATTRIBUTE = vendorAnnotationType("roam_attribute");
const REFERENCE_SOURCE = /\(\([\w-]+\)\)|!\[\[[^\]\uFFFC]+\]\]|\{\{[^}\uFFFC]+\}\}/y;

/** Whether one marker stands in the text for each of the blocks. */
export function isDocumentForm(
  text: string,
  blocks: readonly PlainRecord[],
  marks: readonly PlainRecord[],
): boolean {
  // These checks back the casts to string and array further down. Whether a range can be parsed
  // shows only in placeMark, which throws if not.
  return (
    blocks.length > 0 &&
    text.includes(BLOCK_MARKER) &&
    blocks.every(({ type, parents }) => typeof type === "string" && Array.isArray(parents)) &&
    marks.every(({ type, range }) => typeof type === "string" && typeof range === "string")
  );
}

/** Puts the flat annotations of a text into each other. All of the text stays, in its order. */
export function buildAnnotationTree(
  text: string,
  blocks: readonly PlainRecord[],
  marks: readonly PlainRecord[],
): AnnotationChild[] {
  const builder = new TreeBuilder(text, marks.map(placeMark));
  let index = 0;
  for (
    let marker = text.indexOf(BLOCK_MARKER);
    marker >= 0;
    marker = text.indexOf(BLOCK_MARKER, marker + 1)
  ) {
    // The text before a marker belongs to the blocks opened so far, so it has to be written before
    // the next one opens.
    builder.writeUpTo(marker);
    builder.open(blocks[index++]);
  }
  builder.writeUpTo(text.length);
  return builder.root;
}

function placeMark(record: PlainRecord): Mark {
  const range = parseRange(record.range);
  if (!range) throw new Error(`Malformed range ${record.range}`);
  return { ...range, type: canonicalAnnotationType(record.type as string), record };
}

class TreeBuilder {
  readonly root: AnnotationChild[] = [];
  readonly #text: string;
  /** By their beginnings, outer ones first. */
  readonly #marks: readonly Mark[];
  #nextMark = 0;
  #openMarks: Mark[] = [];
  readonly #openBlocks: AnnotationNode[] = [];
  readonly #markOf = new WeakMap<AnnotationNode, Mark>();
  #at = 0;

  constructor(text: string, marks: readonly Mark[]) {
    this.#text = text;
    // At equal starts the longer mark comes first, 0–9 before 0–4, so that #add nests the second
    // in the first.
    this.#marks = marks.toSorted((one, other) => one.start - other.start || other.end - one.end);
  }

  open(block: PlainRecord | undefined): void {
    if (block) this.#openBlock(block);
    this.#at += 1;
  }

  writeUpTo(end: number): void {
    while (this.#at < end) {
      this.#followMarks();
      const nextMark = this.#marks[this.#nextMark]?.start ?? end;
      // After #followMarks the next mark begins beyond #at and the open ones end beyond it, so
      // each piece has some length and the loop ends. With marks 0–5 and 2–4 and an end of 8, the
      // pieces end at 2, 4, 5 and 8.
      const pieceEnd = Math.min(end, nextMark, ...this.#openMarks.map((mark) => mark.end));
      // Escaped markers are taken out only after slicing, as the marks count positions in the text
      // as given.
      this.#add(this.#text.slice(this.#at, pieceEnd).replaceAll(ESCAPED_BLOCK_MARKER, ""));
      this.#at = pieceEnd;
    }
  }

  #openBlock(block: PlainRecord): void {
    // The number of parents is the depth: with three blocks open, a record with one parent closes
    // two. The minimum keeps a skipped level from leaving holes in the array.
    this.#openBlocks.length = Math.min((block.parents as unknown[]).length, this.#openBlocks.length);
    const storedType = block.type as string;
    const type = canonicalAnnotationType(storedType);
    const kind = block.selfClosing ? "object" : "block";
    const attributes = numberItem(attributesOf(block), this.#openBlocks.at(-1));
    const node: AnnotationNode = { kind, type, storedType, attributes, children: [] };
    if (kind === "block") {
      // Open marks aren't wrapped around a block; they go on inside of it with nodes of their own.
      findParent(node, this.#openBlocks.at(-1), this.root).push(node);
      this.#openBlocks.push(node);
      return;
    }
    if (type === ROAM_ATTRIBUTE) {
      // What its value is, a link or a date, its name is not.
      (this.#openBlocks.at(-1)?.children ?? this.root).push(node);
      this.#writeName(node);
      return;
    }
    // Marks that begin at the object itself have to open first, or it would land outside of them.
    this.#followMarks();
    this.#add(node);
    if (SOURCED_TYPES.has(type)) this.#takeSource(node);
  }

  /** Only the text of an attribute without a value repeats its name. */
  #writeName({ attributes, children }: AnnotationNode): void {
    // For the key "Author" and a text that goes on with "Author:: ", the node stays empty, because
    // the text follows it anyway.
    const name = `${attributes.key}:: `;
    if (!this.#text.startsWith(name, this.#at + 1)) children.push(name);
  }

  #takeSource({ children }: AnnotationNode): void {
    REFERENCE_SOURCE.lastIndex = this.#at + 1;
    const [source] = REFERENCE_SOURCE.exec(this.#text) ?? [];
    if (source === undefined) return;
    children.push(source);
    // Without this step the source would be written twice. For "((ab))" the cursor moves by 6
    // here, and open adds 1 for the marker.
    this.#at += source.length;
  }

  #followMarks(): void {
    this.#openMarks = this.#openMarks.filter(({ end }) => end > this.#at);
    for (let mark = this.#marks[this.#nextMark]; mark && mark.start <= this.#at; ) {
      // Marks that are empty or already passed open nothing, but a hard break among them becomes a
      // node at once. A slice leaves no node, and its text goes to whatever surrounds it.
      if (mark.end > this.#at && mark.type !== SLICE) this.#openMarks.push(mark);
      else if (mark.type === HARD_BREAK) this.#add(toMarkNode(mark));
      this.#nextMark += 1;
      mark = this.#marks[this.#nextMark];
    }
  }

  /** Goes on with the marks that the text before it has already opened. */
  #add(child: AnnotationChild): void {
    let siblings = this.#openBlocks.at(-1)?.children ?? this.root;
    // Goes down from outer to inner marks. With marks 0–4 and 2–6, the second at first sits inside
    // of the first; from 4 on it gets another node beside it, again with the range 2–6.
    for (const mark of this.#openMarks) {
      const last = siblings.at(-1);
      if (typeof last === "object" && this.#markOf.get(last) === mark) {
        siblings = last.children;
        continue;
      }
      const node = toMarkNode(mark);
      this.#markOf.set(node, mark);
      siblings.push(node);
      siblings = node.children;
    }
    siblings.push(child);
  }
}

/** Web pages and Evernote put an inner list beside the item that it belongs to. */
function findParent(
  { type }: AnnotationNode,
  parent: AnnotationNode | undefined,
  root: AnnotationChild[],
): AnnotationChild[] {
  if (!parent) return root;
  const last = parent.children.at(-1);
  const isInnerList = LIST_TYPES.has(type) && LIST_TYPES.has(parent.type);
  return isInnerList && typeof last === "object" && last.type === LIST_ITEM ? last.children : parent.children;
}

/** Some sources call the items of numbered lists bullets, too. */
function numberItem(
  attributes: AnnotationAttributes,
  list: AnnotationNode | undefined,
): AnnotationAttributes {
  if (list?.type !== ORDERED_LIST || attributes.markerType !== "bullet") return attributes;
  const last = list.children.findLast((child) => typeof child === "object");
  // With a start of 3 the first item gets (3 - 1) + 1 = 3 and the next one 3 + 1 = 4. Without a
  // start, counting begins at 1.
  const next =
    (numberIn(last?.attributes ?? {}, "listOrder") ?? (numberIn(list.attributes, "start") ?? 1) - 1) + 1;
  return { ...attributes, markerType: "number", listOrder: next };
}

function toMarkNode({ start, end, type, record }: Mark): AnnotationNode {
  return {
    kind: "mark",
    type,
    storedType: record.type as string,
    attributes: attributesOf(record),
    range: { start, end },
    children: [],
  };
}
