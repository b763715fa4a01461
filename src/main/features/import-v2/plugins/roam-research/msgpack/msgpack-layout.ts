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
  ...{ 196: 1, 197: 2, 198: 4 },
  ...{ 199: 1, 200: 2, 201: 4 },
  ...{ 217: 1, 218: 2, 219: 4 },
};
const FIRST_EXTENSION = 0xc7;
const LAST_EXTENSION = 0xc9;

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
  let at = start;
  for (let pending = 1; pending > 0; pending -= 1) {
    const sign = bytes[at] ?? failAtEnd();
    if (sign <= 0x7f || sign >= 0xe0) at += 1;
    else if (sign >= 0xa0 && sign < NIL) at += 1 + (sign & 31);
    else if (sign < 0xa0) {
      pending += sign < 0x90 ? (sign & 15) * 2 : sign & 15;
      at += 1;
    } else if (sign >= 0xdc) {
      const map = findMap(bytes, at);
      const { count, start: first } = map ?? findList(bytes, at)!;
      pending += map ? count * 2 : count;
      at = first;
    } else at = findScalarEnd(bytes, at, sign);
  }
  return at > bytes.length ? failAtEnd() : at;
}

function failAtEnd(): never {
  throw new Error("Unexpected end of MessagePack data");
}

function findScalarEnd(bytes: Buffer, at: number, sign: number): number {
  const payloadSize = PAYLOAD_SIZES[sign - NIL] ?? -1;
  if (payloadSize >= 0) return at + 1 + payloadSize;
  const lengthSize = LENGTH_SIZES[sign]!;
  const typeSize = sign >= FIRST_EXTENSION && sign <= LAST_EXTENSION ? 1 : 0;
  return at + 1 + lengthSize + typeSize + bytes.readUIntBE(at + 1, lengthSize);
}
