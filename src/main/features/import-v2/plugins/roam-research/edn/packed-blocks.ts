import { type RoamEdnEntity, startEntity } from "./roam-edn-entity.ts";

interface Segment {
  /** The same memory twice. */
  readonly numbers: Float64Array;
  readonly bytes: Buffer;
}

const FIELDS = ["order", "createTime", "createUser", "editTime", "editUser", "heading"] as const;
const ORDER = FIELDS.indexOf("order");
// Behind the fields. The numbers of references and children follow, then the text.
const IS_OPEN = FIELDS.length;
const REF_COUNT = IS_OPEN + 1;
const CHILD_COUNT = IS_OPEN + 2;
const TEXT_BYTES = IS_OPEN + 3;
const HEADER_LENGTH = IS_OPEN + 4;

/** In numbers, each of 8 bytes. */
const SEGMENT_LENGTH = 512 * 1024;
const NO_TEXT = -1;

/**
 * Keeps what blocks hold, but for their uids, outside of V8's own memory: there each of them would take several times the
 * room, and would be carried around.
 */
export class PackedBlocks {
  readonly #segments: Segment[] = [];
  /** Of the last segment. */
  #used = SEGMENT_LENGTH;

  /** Returns where the block is. */
  add(block: RoamEdnEntity): number {
    const { refs = [], children = [], string } = block;
    const textAt = HEADER_LENGTH + refs.length + children.length;
    const { numbers, bytes } = this.#reserve(textAt + lengthOf((string?.length ?? 0) * 3));
    const start = this.#used;
    for (let index = 0; index < FIELDS.length; index += 1) {
      numbers[start + index] = block[FIELDS[index]!] ?? Number.NaN;
    }
    numbers[start + IS_OPEN] = Number(block.open ?? false);
    numbers[start + REF_COUNT] = refs.length;
    numbers[start + CHILD_COUNT] = children.length;
    if (refs.length > 0) numbers.set(refs, start + HEADER_LENGTH);
    if (children.length > 0) numbers.set(children, start + HEADER_LENGTH + refs.length);
    const textBytes = string == null ? NO_TEXT : bytes.write(string, (start + textAt) * 8);
    numbers[start + TEXT_BYTES] = textBytes;
    this.#used += textAt + lengthOf(Math.max(textBytes, 0));
    return (this.#segments.length - 1) * SEGMENT_LENGTH + start;
  }

  #reserve(length: number): Segment {
    const last = this.#segments.at(-1);
    if (last && this.#used + length <= SEGMENT_LENGTH) return last;
    const bytes = Buffer.allocUnsafeSlow(Math.max(length, SEGMENT_LENGTH) * 8);
    const segment = { bytes, numbers: new Float64Array(bytes.buffer) };
    this.#segments.push(segment);
    this.#used = 0;
    return segment;
  }

  get(at: number, eid: number): RoamEdnEntity {
    const { numbers, bytes } = this.#segmentOf(at);
    const start = at % SEGMENT_LENGTH;
    const block = startEntity(eid);
    for (let index = 0; index < FIELDS.length; index += 1) {
      const number = numbers[start + index]!;
      if (!Number.isNaN(number)) block[FIELDS[index]!] = number;
    }
    block.open = numbers[start + IS_OPEN] === 1;
    const refsAt = start + HEADER_LENGTH;
    const childrenAt = refsAt + numbers[start + REF_COUNT]!;
    const textAt = childrenAt + numbers[start + CHILD_COUNT]!;
    if (childrenAt > refsAt) block.refs = Array.from(numbers.subarray(refsAt, childrenAt));
    if (textAt > childrenAt) block.children = Array.from(numbers.subarray(childrenAt, textAt));
    const textBytes = numbers[start + TEXT_BYTES]!;
    if (textBytes !== NO_TEXT) block.string = bytes.toString("utf8", textAt * 8, textAt * 8 + textBytes);
    return block;
  }

  /** Whether it has an order and a text, which may be empty. */
  isComplete(at: number): boolean {
    const { numbers } = this.#segmentOf(at);
    const start = at % SEGMENT_LENGTH;
    return !Number.isNaN(numbers[start + ORDER]!) && numbers[start + TEXT_BYTES] !== NO_TEXT;
  }

  visitChildren<Parent>(at: number, visit: (eid: number, parent: Parent) => void, parent: Parent): void {
    const { numbers } = this.#segmentOf(at);
    const start = at % SEGMENT_LENGTH;
    const childrenAt = start + HEADER_LENGTH + numbers[start + REF_COUNT]!;
    const end = childrenAt + numbers[start + CHILD_COUNT]!;
    for (let place = childrenAt; place < end; place += 1) visit(numbers[place]!, parent);
  }

  #segmentOf(at: number): Segment {
    return this.#segments[Math.floor(at / SEGMENT_LENGTH)]!;
  }
}

const lengthOf = (byteCount: number): number => Math.ceil(byteCount / 8);
