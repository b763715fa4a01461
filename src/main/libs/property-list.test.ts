import { expect, it } from "vitest";
import { readPropertyList } from "./property-list.ts";

/** A binary list of arrays, each of which names its members by their places. */
function writeArrays(arrays: readonly (readonly number[])[]): Buffer {
  const objects = arrays.map((members) => Buffer.of(0xa0 + members.length, ...members));
  const dictionary = Buffer.of(0xd1, arrays.length + 1, 0);
  const all = [...objects, dictionary, Buffer.from("\x51a", "latin1")];
  const offsets = all.map((_, index) => 8 + all.slice(0, index).reduce((sum, { length }) => sum + length, 0));
  const trailer = Buffer.alloc(32);
  trailer.writeUInt8(2, 6);
  trailer.writeUInt8(1, 7);
  trailer.writeBigUInt64BE(BigInt(all.length), 8);
  trailer.writeBigUInt64BE(BigInt(arrays.length), 16);
  const body = Buffer.concat([Buffer.from("bplist00"), ...all]);
  trailer.writeBigUInt64BE(BigInt(body.length), 24);
  return Buffer.concat([body, ...offsets.map((offset) => Buffer.of(offset >> 8, offset & 0xff)), trailer]);
}

it("reads binary lists, but none that would grow without end", () => {
  expect(readPropertyList(writeArrays([[1, 1], []]))).toEqual({ a: [[], []] });
  const doubled = Array.from({ length: 60 }, (_, index) => (index === 59 ? [] : [index + 1, index + 1]));
  expect(readPropertyList(writeArrays(doubled))).toBeUndefined();
  expect(readPropertyList(writeArrays([[0]]))).toBeUndefined();
});
