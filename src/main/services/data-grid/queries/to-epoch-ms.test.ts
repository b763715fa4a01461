/*
 * Checks that dates, finite numbers and readable texts become milliseconds since 1970, and that
 * everything else here gives null.
 */
import { expect, it } from "vitest";
import { toEpochMs } from "./to-epoch-ms.ts";

it.each([
  [new Date(5), 5],
  [new Date("never"), null],
  [5.5, 5.5],
  [Number.POSITIVE_INFINITY, null],
  ["1700000000000", 1_700_000_000_000],
  ["1970-01-01T00:00:01Z", 1000],
  [" ", null],
  ["soon", null],
  [null, null],
  [true, null],
])("reads %j as the time %j", (value, time) => {
  expect(toEpochMs(value)).toBe(time);
});
