import type { OffsetContent, StoredBlock } from "../framework/offset-content.ts";
import type { Annotation } from "./annotation.ts";
import { BLOCK_MARKER, ESCAPED_BLOCK_MARKER } from "./annotation-types.ts";
import { LooseText, ParseToken } from "./general-annotations.ts";

/** The stored form of a text with its annotations. */
export function serializeAnnotations(content: string, annotations: readonly Annotation[]): OffsetContent {
  const tokens: Annotation[] = [];
  const blocks: Annotation[] = [];
  const marks: Annotation[] = [];
  for (const annotation of annotations) {
    if (annotation instanceof ParseToken) tokens.push(annotation);
    else if (annotation.kind === "inline") marks.push(annotation);
    else blocks.push(annotation);
  }

  const writer = new StoredTextWriter(content, tokens.sort(inTextOrder), blocks.length > 0);
  for (const block of blocks.sort(inTextOrder)) writer.writeBlock(block);
  writer.copyTo(content.length);

  return {
    text: writer.text,
    blocks: writer.blocks,
    marks: marks
      .sort(inTextOrder)
      .map(({ id, type, start, end, attributes }) => ({
        id,
        type,
        range: `[${writer.offsetOf(start)}..${writer.offsetOf(end)})`,
        attributes,
      })),
  };
}

/** Outer annotations come before those inside them, whereas parsers finish the inner ones first. */
function inTextOrder(one: Annotation, other: Annotation): number {
  if (one.start !== other.start) return one.start - other.start;
  const length = one.end - one.start;
  const otherLength = other.end - other.start;
  // What is empty stands before whatever begins at its place.
  if (length === 0 || otherLength === 0) return length - otherLength || one.index - other.index;
  return otherLength - length || one.rank - other.rank || other.index - one.index;
}

/** Copies the content, with one marker per block in place of the markers of the parser. */
class StoredTextWriter {
  text = "";
  readonly blocks: StoredBlock[] = [];

  readonly #content: string;
  readonly #tokens: readonly Annotation[];
  #copied = 0;
  #nextToken = 0;
  /** The blocks around the current place, outermost first. */
  readonly #open: Annotation[] = [];
  /** Readers give all text behind a marker to its block; from here on it is not that block's. */
  #ownerEnd: number;
  /** Places of the content behind which the text is longer or shorter, and by how much in all. */
  readonly #shiftedAt: number[] = [];
  readonly #shifts: number[] = [];

  constructor(content: string, tokens: readonly Annotation[], hasBlocks: boolean) {
    this.#content = content;
    this.#tokens = tokens;
    this.#ownerEnd = hasBlocks ? 0 : Number.POSITIVE_INFINITY;
  }

  writeBlock(block: Annotation): void {
    this.copyTo(block.start);
    while (this.#open.length > 0 && this.#open.at(-1)!.end < block.end) this.#open.pop();
    const selfClosing = block.kind === "object";
    this.#writeMarker(block.id, block.type, selfClosing, block.attributes);
    if (!selfClosing) this.#open.push(block);
    this.#ownerEnd = this.#innermostEnd();
  }

  copyTo(end: number): void {
    while (this.#copied < end) {
      if (this.#copied >= this.#ownerEnd) this.#giveTextItsOwnBlock(end);
      const token = this.#tokens[this.#nextToken];
      this.#copyText(Math.min(end, this.#ownerEnd, token?.start ?? end));
      if (token && token.start <= this.#copied && token.start < end) {
        this.#shift(token.start, token.start - token.end);
        this.#copied = token.end;
        this.#nextToken += 1;
      }
    }
  }

  /** Where a place of the content lies in the text. */
  offsetOf(place: number): number {
    let low = 0;
    let high = this.#shiftedAt.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (this.#shiftedAt[middle]! < place) low = middle + 1;
      else high = middle;
    }
    return place + (this.#shifts[low - 1] ?? 0);
  }

  #copyText(end: number): void {
    const text = this.#content.slice(this.#copied, end);
    for (let at = text.indexOf(BLOCK_MARKER); at >= 0; at = text.indexOf(BLOCK_MARKER, at + 1)) {
      this.#shift(this.#copied + at, ESCAPED_BLOCK_MARKER.length - 1);
    }
    this.text += text.replaceAll(BLOCK_MARKER, ESCAPED_BLOCK_MARKER);
    this.#copied = end;
  }

  #giveTextItsOwnBlock(end: number): void {
    while (this.#open.length > 0 && this.#open.at(-1)!.end <= this.#copied) this.#open.pop();
    this.#ownerEnd = this.#innermostEnd();
    // White space between blocks means nothing, and markers are no text.
    if (/[^\s\uFFFC]/.test(this.#content.slice(this.#copied, Math.min(end, this.#ownerEnd)))) {
      this.#writeMarker(`t${this.blocks.length}`, LooseText.type, false, {});
    }
  }

  #innermostEnd(): number {
    return this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY;
  }

  #writeMarker(id: string, type: string, selfClosing: boolean, attributes: StoredBlock["attributes"]): void {
    const parents = this.#open.map((block) => block.type);
    this.blocks.push({ id, type, parents, selfClosing, attributes });
    this.text += BLOCK_MARKER;
    this.#shift(this.#copied, 1);
  }

  #shift(place: number, by: number): void {
    this.#shiftedAt.push(place);
    this.#shifts.push((this.#shifts.at(-1) ?? 0) + by);
  }
}
