/** Where the items of a list or map begin. A map counts each pair as one. */
export interface MsgpackContainer {
  readonly count: number;
  readonly start: number;
}

const NIL = 0xc0;
/** What follows the signs from `NIL` to that of 16 bytes of an extension; -1 where a length tells it. */
const PAYLOAD_SIZES = [0, 0, 0, 0, -1, -1, -1, -1, -1, -1, 4, 8, 1, 2, 4, 8, 1, 2, 4, 8, 2, 3, 5, 9, 17];
/** Bytes of the length, by sign; extensions name their type beside it. */
const LENGTH_SIZES: Readonly<Record<number, number>> = {
  196: 1,
  197: 2,
  198: 4,
  199: 1,
  200: 2,
  201: 4,
  217: 1,
  218: 2,
  219: 4,
};
const FIRST_EXTENSION = 0xc7;
const LAST_EXTENSION = 0xc9;

/** How many bytes a value takes without its items, by its sign; 0 where the sign alone doesn't tell it. */
const SIZES = Uint8Array.from({ length: 256 }, (_, sign) => {
  if (sign >= 0xa0 && sign < NIL) return 1 + (sign & 31);
  return sign < NIL || sign >= 0xe0 ? 1 : 1 + (PAYLOAD_SIZES[sign - NIL] ?? -1);
});
/** Of small lists and maps. */
const ITEM_COUNTS = Uint8Array.from({ length: 256 }, (_, sign) => {
  if (sign >> 4 === 8) return (sign & 15) * 2;
  return sign >> 4 === 9 ? sign & 15 : 0;
});

export const findMap = (bytes: Buffer, at: number): MsgpackContainer | undefined =>
  findContainer(bytes, at, 0x80, 0xde);

export const findList = (bytes: Buffer, at: number): MsgpackContainer | undefined =>
  findContainer(bytes, at, 0x90, 0xdc);

/** Small containers tell their size in the sign itself. */
function findContainer(
  bytes: Buffer,
  at: number,
  smallSign: number,
  sign: number,
): MsgpackContainer | undefined {
  const first = bytes[at]!;
  if (first >> 4 === smallSign >> 4) return { count: first & 15, start: at + 1 };
  if (first === sign) return { count: bytes.readUInt16BE(at + 1), start: at + 3 };
  return first === sign + 1 ? { count: bytes.readUInt32BE(at + 1), start: at + 5 } : undefined;
}

/** Passes over a value without decoding it. */
export function findValueEnd(bytes: Buffer, start: number): number {
  const sign = bytes[start]!;
  const end = start + SIZES[sign]!;
  const isPlain = end > start && ITEM_COUNTS[sign] === 0 && end <= bytes.length;
  return isPlain ? end : findNestedEnd(bytes, start);
}

function findNestedEnd(bytes: Buffer, start: number): number {
  let at = start;
  for (let pending = 1; pending > 0; pending -= 1) {
    const sign = bytes[at] ?? failAtEnd();
    const size = SIZES[sign]!;
    if (size > 0) {
      at += size;
      pending += ITEM_COUNTS[sign]!;
    } else if (sign >= 0xdc) {
      const map = findMap(bytes, at);
      const { count, start: first } = map ?? findList(bytes, at)!;
      pending += map ? count * 2 : count;
      at = first;
    } else at = findTextEnd(bytes, at, sign);
  }
  return at > bytes.length ? failAtEnd() : at;
}

function failAtEnd(): never {
  throw new Error("Unexpected end of MessagePack data");
}

/** Of texts, bytes and extensions that tell their length. */
function findTextEnd(bytes: Buffer, at: number, sign: number): number {
  const lengthSize = LENGTH_SIZES[sign]!;
  const typeSize = sign >= FIRST_EXTENSION && sign <= LAST_EXTENSION ? 1 : 0;
  return at + 1 + lengthSize + typeSize + bytes.readUIntBE(at + 1, lengthSize);
}

/** A whole number of up to 32 bits; undefined for whatever else stands there. */
export function readSmallNumber(bytes: Buffer, at: number): number | undefined {
  const sign = bytes[at]!;
  if (sign <= 0x7f) return sign;
  if (sign === 0xce) {
    return bytes[at + 1]! * 0x1000000 + ((bytes[at + 2]! << 16) | (bytes[at + 3]! << 8) | bytes[at + 4]!);
  }
  if (sign === 0xcd) return (bytes[at + 1]! << 8) | bytes[at + 2]!;
  return sign === 0xcc ? bytes[at + 1] : undefined;
}

/** A text, number or boolean; undefined for whatever else stands there. */
export function readSimpleValue(
  bytes: Buffer,
  at: number,
  end: number,
): string | number | boolean | undefined {
  const sign = bytes[at]!;
  if (sign === 0xc2 || sign === 0xc3) return sign === 0xc3;
  if (sign >= 0xa0 && sign < NIL) return bytes.toString("utf8", at + 1, end);
  if (sign >= 0xd9 && sign <= 0xdb) return bytes.toString("utf8", at + 1 + LENGTH_SIZES[sign]!, end);
  if (sign === 0xcb) return bytes.readDoubleBE(at + 1);
  if (sign === 0xcf) return bytes.readUInt32BE(at + 1) * 2 ** 32 + bytes.readUInt32BE(at + 5);
  return readSmallNumber(bytes, at);
}
