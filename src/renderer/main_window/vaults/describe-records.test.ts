/*
 * Checks that isUnreadable demands a null count for every written record.
 */
import { expect, it } from "vitest";
import { WRITTEN_RECORDS } from "../../../../shared/vaults/written-records.ts";
import { isUnreadable } from "./describe-records.ts";

it("calls a database unreadable only when nothing of it can be read", () => {
  const nothing = WRITTEN_RECORDS.map((record) => ({ record, count: null }));
  expect(isUnreadable(nothing)).toBe(true);
  // The readable count of entries has no say.
  expect(isUnreadable([{ record: "entries", count: 3 }, ...nothing])).toBe(true);
  // One lost record is not enough.
  expect(isUnreadable(nothing.slice(0, 1))).toBe(false);
  expect(isUnreadable([])).toBe(false);
});
