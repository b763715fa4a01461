/** A small reader of the encoding of protocol buffers, for data whose messages are told apart only by their numbers. */

export const WIRE_VARINT = 0;
export const WIRE_FIXED64 = 1;
export const WIRE_LENGTH_DELIMITED = 2;
export const WIRE_START_GROUP = 3;
export const WIRE_END_GROUP = 4;
export const WIRE_FIXED32 = 5;

/**
 * `skipField` and `skipGroup` call each other for nested groups, so this bounds the stack.
 * Anything deeper counts as reaching to the end of the bytes.
 */
export const MAX_SKIP_DEPTH = 64;

/**
 * Fixed-width values are read as unsigned integers, so a floating-point number would appear as its
 * bits. Of 64 bits, the lower 32 are kept.
 */
export type FieldValue = { readonly num: number } | { readonly bytes: Buffer };
export type Fields = ReadonlyMap<number, readonly FieldValue[]>;

const MORE_FOLLOWS = 0x80;
/** These hold the 32 bits that are kept. */
const BYTES_READ = 5;

/**
 * Seven bits come from each byte, the lowest first: AC 02 gives 44 + 2 × 128 = 300. If the bytes
 * end within a number, the part read so far is returned.
 */
export function readVarint(bytes: Buffer, offset: number): { value: number; newOffset: number } {
  let value = 0;
  let at = offset;
  while (at < bytes.length) {
    const byte = bytes[at]!;
    const index = at - offset;
    at += 1;
    // Later bytes are passed over but not added. JavaScript takes shifts modulo 32, so a shift by
    // 35 would act as one by 3 and spoil the value.
    if (index < BYTES_READ) value |= (byte & 0x7f) << (7 * index);
    if ((byte & MORE_FOLLOWS) === 0) break;
  }
  // `|=` gives a signed number, which `>>> 0` makes unsigned: a stored -1 comes out as
  // 4,294,967,295.
  return { value: value >>> 0, newOffset: at };
}

export function readTag(bytes: Buffer, offset: number) {
  const { value, newOffset } = readVarint(bytes, offset);
  // The lowest three bits are the wire type, the rest the field number: 26 gives field 3 and type
  // 2, a value with a length.
  return { fieldNumber: value >>> 3, wireType: value & 7, newOffset };
}

/** Where the field ends. What can't be understood reaches to the end of the bytes. */
export function skipField(bytes: Buffer, offset: number, wireType: number, depth = 0): number {
  if (depth > MAX_SKIP_DEPTH) return bytes.length;
  switch (wireType) {
    case WIRE_VARINT:
      return readVarint(bytes, offset).newOffset;
    case WIRE_FIXED64:
      return offset + 8;
    case WIRE_LENGTH_DELIMITED: {
      const { value, newOffset } = readVarint(bytes, offset);
      // May lie beyond the end of the bytes, which ends the loop in `skipGroup`.
      return newOffset + value;
    }
    case WIRE_START_GROUP:
      return skipGroup(bytes, offset, depth);
    case WIRE_END_GROUP:
      return offset;
    case WIRE_FIXED32:
      return offset + 4;
    default:
      return bytes.length;
  }
}

function skipGroup(bytes: Buffer, start: number, depth: number): number {
  let offset = start;
  while (offset < bytes.length) {
    const { wireType, newOffset } = readTag(bytes, offset);
    // Inner groups are consumed whole by `skipField`, so an end tag met here closes this group.
    // Its field number isn't compared.
    if (wireType === WIRE_END_GROUP) return newOffset;
    offset = skipField(bytes, newOffset, wireType, depth + 1);
  }
  return bytes.length;
}

/** Of damaged bytes, the fields before the damage. */
export function parseFields(bytes: Buffer, start = 0, end = bytes.length): Fields {
  const fields = new Map<number, FieldValue[]>();
  let offset = start;
  while (offset < end) {
    const { fieldNumber, wireType, newOffset } = readTag(bytes, offset);
    const read = readValue(bytes, newOffset, end, wireType);
    // A value that can't be read ends the loop, and the fields found so far are kept.
    if (!read) break;
    offset = read.newOffset;
    // A skipped group moves the offset but leaves no entry in the map.
    if (!read.value) continue;
    const values = fields.get(fieldNumber);
    if (values) values.push(read.value);
    else fields.set(fieldNumber, [read.value]);
  }
  return fields;
}

/** Nothing where the reading stops. A group has no value. */
function readValue(
  bytes: Buffer,
  offset: number,
  end: number,
  wireType: number,
): { readonly value?: FieldValue; readonly newOffset: number } | undefined {
  switch (wireType) {
    case WIRE_VARINT: {
      const { value: num, newOffset } = readVarint(bytes, offset);
      return { value: { num }, newOffset };
    }
    case WIRE_FIXED64:
      // `readUInt32LE` throws beyond the end of the buffer, so a value that is cut short has to
      // stop the reading first.
      return end - offset < 8
        ? undefined
        : { value: { num: bytes.readUInt32LE(offset) }, newOffset: offset + 8 };
    case WIRE_LENGTH_DELIMITED: {
      // `subarray` shares memory with the input and stops at its end. A length that is too large
      // thus gives a shortened value, and an offset that ends the loop in `parseFields`.
      const { value: length, newOffset } = readVarint(bytes, offset);
      return {
        value: { bytes: bytes.subarray(newOffset, newOffset + length) },
        newOffset: newOffset + length,
      };
    }
    case WIRE_FIXED32:
      return end - offset < 4
        ? undefined
        : { value: { num: bytes.readUInt32LE(offset) }, newOffset: offset + 4 };
    case WIRE_START_GROUP:
      return { newOffset: skipField(bytes, offset, wireType, 0) };
    default:
      return undefined;
  }
}
