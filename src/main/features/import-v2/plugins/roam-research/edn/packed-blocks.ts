/*
 * Stores entities as runs of 64-bit numbers with their UTF-8 text behind, in large segments seen
 * both as numbers and as bytes. `add` appends a run and returns its position across all segments,
 * which the reading methods split again into segment and start. Runs are neither overwritten nor
 * freed: adding an entity again takes new room, and the caller must remember the newest position.
 * The entity id is not stored, so `get` has to be told it.
 */
import { type RoamEdnEntity, startEntity } from "./roam-edn-entity.ts";

interface Segment {
  /** The same memory twice. */
  readonly numbers: Float64Array;
  readonly bytes: Buffer;
}

// Where a block has what. The numbers of its references and children follow, then its text.
const ORDER = 0;
const CREATE_TIME = 1;
const CREATE_USER = 2;
const EDIT_TIME = 3;
const EDIT_USER = 4;
const HEADING = 5;
const IS_OPEN = 6;
const REF_COUNT = 7;
const CHILD_COUNT = 8;
const TEXT_BYTES = 9;
const HEADER_LENGTH = 10;

/** In numbers, each of 8 bytes. */
const SEGMENT_LENGTH = 512 * 1024;
/**
 * Tells an absent or null text from an empty one, which has 0 bytes.
 */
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
    // Reserves for the worst case of three UTF-8 bytes per UTF-16 code unit, as the true length is
    // known only after writing. `#used` then grows by what was really taken: "abc" reserves 2
    // numbers for its text and keeps 1.
    const { numbers, bytes } = this.#reserve(textAt + lengthOf((string?.length ?? 0) * 3));
    // Has to be read after `#reserve`, which sets `#used` back to 0 when it begins a segment.
    const start = this.#used;
    // Each header number must be written, absent ones as NaN, since the memory is not cleared
    // beforehand.
    numbers[start + ORDER] = block.order ?? Number.NaN;
    numbers[start + CREATE_TIME] = block.createTime ?? Number.NaN;
    numbers[start + CREATE_USER] = block.createUser ?? Number.NaN;
    numbers[start + EDIT_TIME] = block.editTime ?? Number.NaN;
    numbers[start + EDIT_USER] = block.editUser ?? Number.NaN;
    numbers[start + HEADING] = block.heading ?? Number.NaN;
    // An absent flag is stored as false, so `get` cannot tell the two apart.
    numbers[start + IS_OPEN] = Number(block.open ?? false);
    numbers[start + REF_COUNT] = refs.length;
    numbers[start + CHILD_COUNT] = children.length;
    if (refs.length > 0) numbers.set(refs, start + HEADER_LENGTH);
    if (children.length > 0) numbers.set(children, start + HEADER_LENGTH + refs.length);
    const textBytes = string == null ? NO_TEXT : bytes.write(string, (start + textAt) * 8);
    numbers[start + TEXT_BYTES] = textBytes;
    this.#used += textAt + lengthOf(Math.max(textBytes, 0));
    // Start 100 in the third segment gives 2 * 524288 + 100 = 1048676; dividing by the segment
    // length leads back to index 2, the remainder to 100.
    return (this.#segments.length - 1) * SEGMENT_LENGTH + start;
  }

  #reserve(length: number): Segment {
    const last = this.#segments.at(-1);
    if (last && this.#used + length <= SEGMENT_LENGTH) return last;
    // A longer block gets a segment of its own size, in which it starts at 0, so a start stays
    // below `SEGMENT_LENGTH` and positions remain unambiguous. `allocUnsafeSlow` does not use
    // Node's shared pool: `bytes.buffer` holds this segment alone, and both views begin at the
    // same byte.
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
    block.order = numberAt(numbers, start + ORDER);
    block.createTime = numberAt(numbers, start + CREATE_TIME);
    block.createUser = numberAt(numbers, start + CREATE_USER);
    block.editTime = numberAt(numbers, start + EDIT_TIME);
    block.editUser = numberAt(numbers, start + EDIT_USER);
    block.heading = numberAt(numbers, start + HEADING);
    block.open = numbers[start + IS_OPEN] === 1;
    // With start 100, 2 references and 3 children, the references begin at 110, the children at
    // 112 and the text at 115, which is byte 920.
    const refsAt = start + HEADER_LENGTH;
    const childrenAt = refsAt + numbers[start + REF_COUNT]!;
    const textAt = childrenAt + numbers[start + CHILD_COUNT]!;
    if (childrenAt > refsAt) block.refs = listNumbers(numbers, refsAt, childrenAt);
    if (textAt > childrenAt) block.children = listNumbers(numbers, childrenAt, textAt);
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

  /**
   * Reads the child ids without decoding the text or building an entity. `parent` is handed
   * through, so that one `visit` can serve for many blocks.
   */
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

function numberAt(numbers: Float64Array, index: number): number | undefined {
  const number = numbers[index]!;
  return Number.isNaN(number) ? undefined : number;
}

/** By hand, since lists are short and `Array.from` takes its time for each. */
function listNumbers(numbers: Float64Array, start: number, end: number): number[] {
  const list: number[] = [];
  for (let index = start; index < end; index += 1) list.push(numbers[index]!);
  return list;
}

/**
 * Rounds up to whole numbers, so that the next block begins on a multiple of 8 bytes: 9 bytes take
 * 2 numbers, 0 bytes none.
 */
const lengthOf = (byteCount: number): number => Math.ceil(byteCount / 8);
