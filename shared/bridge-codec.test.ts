/*
 * Round trips through one codec show that values JSON can't hold come back equal, among them
 * dates, bytes, big integers, maps and fields named "$". Further cases cover errors, views into a
 * larger buffer, text with a "__proto__" field, and functions, which make encoding throw. The
 * codec keeps nothing between calls, so the cases share it.
 */
import { describe, expect, it } from "vitest";
import { createBridgeCodec } from "./bridge-codec.ts";

const { encode, decode } = createBridgeCodec();

describe("Messages between page and main part", () => {
  it.each([
    ["absent fields", { given: 1, absent: undefined, list: [undefined, null] }],
    ["dates", { at: new Date("2024-02-29T12:00:00.123Z"), never: new Date(Number.NaN) }],
    ["bytes", { file: new Uint8Array([0, 127, 255]), buffer: new Uint8Array([1, 2]).buffer }],
    ["numbers beyond JSON", [2n ** 70n, Number.NaN, Number.NEGATIVE_INFINITY]],
    [
      "maps and sets",
      new Map<unknown, unknown>([
        [new Date(5), [1, 2]],
        ["set", new Set([1n])],
      ]),
    ],
    ["fields that look like the codec's own marks", { $: ["date", 5], deep: { $: { $: undefined } } }],
    ["text that looks like them", '{"$":["date",5]}'],
  ])("keep %s", (_, value) => {
    // Strict equality also tells a field that is undefined from one that is missing, so losing
    // `absent` on the way would fail here.
    expect(decode(encode(value))).toStrictEqual(value);
  });

  it("keep an error with its details", () => {
    const error = Object.assign(new RangeError("Too far", { cause: new Date(7) }), { code: "E_FAR" });
    const copy = decode(encode({ error })) as { error: Error & { code: string } };
    // The copy is a plain Error, whatever class was sent: only its name still says "RangeError".
    expect(copy.error).toBeInstanceOf(Error);
    expect(copy.error).toMatchObject({ name: "RangeError", message: "Too far", code: "E_FAR" });
    expect(copy.error.cause).toEqual(new Date(7));
  });

  it("send only the seen part of a buffer", () => {
    const part = Buffer.from("a longer text").subarray(2, 8);
    expect(decode(encode(part))).toEqual(new Uint8Array(Buffer.from("longer")));
  });

  it("can't change what objects inherit", () => {
    const hostile =
      '{"__proto__":{"isAdmin":true},"at":{"$":["date",5]},"$e":{"$":["error",{"__proto__":{"isAdmin":true}}]}}';
    const value = decode(hostile) as Record<string, { isAdmin?: boolean }>;
    expect(Object.getPrototypeOf(value)).toBe(Object.prototype);
    expect(value.isAdmin).toBeUndefined();
    expect(value.$e?.isAdmin).toBeUndefined();
    // The date under "at" has to be marked again, so packing copies the object here, and the copy
    // must keep "__proto__" as an ordinary field.
    const again = decode(encode(value)) as object;
    expect(Object.getPrototypeOf(again)).toBe(Object.prototype);
    expect(Object.hasOwn(again, "__proto__")).toBe(true);
  });

  it("refuse what would arrive as something else", () => {
    expect(() => encode({ callback: () => {} })).toThrow("A function can't be sent in a message.");
  });
});
