/*
 * Pins down the exact text that canonicalJSON gives for a value, and the message with which it
 * refuses others.
 */
import { describe, expect, it } from "vitest";
import { canonicalJSON } from "./canonical-json.ts";

describe("canonicalJSON", () => {
  // Keys are compared as texts, so "10" comes before "9" and capitals before small letters.
  // JavaScript by itself would list 9 before 10.
  it.each([
    [{ b: 1, a: [true, "x", null] }, '{"a":[true,"x",null],"b":1}'],
    [{ a: 1, B: 2, "9": 3, "10": 4 }, '{"10":4,"9":3,"B":2,"a":1}'],
    [{ date: new Date(0), odd: Number.NaN, "ü\n": '"' }, '{"date":{},"odd":null,"ü\\n":"\\""}'],
  ])("writes %j in one way only", (value, text) => {
    expect(canonicalJSON(value)).toBe(text);
  });

  // The third case is a list with a hole, which must fail like an undefined entry.
  it.each([
    [undefined, "canonicalJSON: undefined is not representable"],
    [[1, undefined], "canonicalJSON: undefined is not representable"],
    [new Array(1), "canonicalJSON: undefined is not representable"],
    [{ a: undefined }, "canonicalJSON: undefined is not representable"],
    [[() => 1], "canonicalJSON: function is not representable"],
    [{ a: 1n }, "canonicalJSON: unsupported type bigint"],
  ])("refuses what JSON can't say", (value, message) => {
    expect(() => canonicalJSON(value)).toThrow(new TypeError(message));
  });
});
