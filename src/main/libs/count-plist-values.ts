const TRAILER_BYTES = 32;
const ContainerType = { ARRAY: 0xa, SET: 0xc, DICTIONARY: 0xd } as const;
/** The count is too large for the byte that says what the object is, and follows it. */
const LONG_COUNT = 0xf;

/**
 * How many values a binary property list has once all that it refers to is written out. Its objects may be named any number
 * of times, so that a few hundred bytes can stand for more than fits into any memory, or for circles without an end.
 */
export function countPlistValues(list: Buffer): number {
  const trailer = list.subarray(-TRAILER_BYTES);
  const offsetBytes = trailer.readUInt8(6);
  const referenceBytes = trailer.readUInt8(7);
  const top = Number(trailer.readBigUInt64BE(16));
  const table = Number(trailer.readBigUInt64BE(24));
  const counts = new Map<number, number>();

  const countBelow = (object: number): number => {
    const known = counts.get(object);
    if (known !== undefined) return known;
    // Met again before it is counted, it contains itself.
    counts.set(object, Number.POSITIVE_INFINITY);
    const members = membersAt(list.readUIntBE(table + object * offsetBytes, offsetBytes));
    const count = members.reduce((sum, member) => sum + countBelow(member), 1);
    counts.set(object, count);
    return count;
  };

  const membersAt = (offset: number): number[] => {
    const marker = list.readUInt8(offset);
    const type = marker >> 4;
    if (type !== ContainerType.ARRAY && type !== ContainerType.SET && type !== ContainerType.DICTIONARY)
      return [];
    const isLong = (marker & 0xf) === LONG_COUNT;
    const countBytes = isLong ? 2 ** (list.readUInt8(offset + 1) & 0xf) : 0;
    const count = isLong ? list.readUIntBE(offset + 2, countBytes) : marker & 0xf;
    const start = offset + (isLong ? 2 + countBytes : 1);
    const length = type === ContainerType.DICTIONARY ? 2 * count : count;
    if (start + length * referenceBytes > list.length) throw new RangeError("The property list is cut off");
    return Array.from({ length }, (_, index) =>
      list.readUIntBE(start + index * referenceBytes, referenceBytes),
    );
  };
  return countBelow(top);
}
