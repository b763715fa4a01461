import { expect, test } from "vitest";
import { UpdateDeduplicator } from "./update-deduplicator.ts";

const DAY_MS = 24 * 60 * 60 * 1_000;

test("an update is known by its number and by its message", () => {
  let now = 1_000 * DAY_MS;
  const updates = new UpdateDeduplicator(1_000, () => now);
  expect(updates.isDuplicate(10, "1", 5)).toBe(false);
  expect(updates.isDuplicate(10, "1", 6)).toBe(true);
  expect(updates.isDuplicate(9, "2", 7)).toBe(true);
  expect(updates.isDuplicate(11, "1", 5)).toBe(true);
  expect(updates.isDuplicate(12, "1", "first button")).toBe(false);
  expect(updates.isDuplicate(13, "1", "second button")).toBe(false);
  now += 1_000;
  expect(updates.isDuplicate(14, "1", 5)).toBe(false);
});

test("after a quiet week the numbers may start lower", () => {
  let now = 1_000 * DAY_MS;
  const updates = new UpdateDeduplicator(1_000, () => now);
  updates.isDuplicate(900, "1", 1);
  now += 5 * DAY_MS;
  expect(updates.isDuplicate(20, "1", 2)).toBe(true);
  now += 6 * DAY_MS;
  expect(updates.isDuplicate(21, "1", 3)).toBe(false);
  expect(updates.isDuplicate(20, "1", 4)).toBe(true);
});

test("what is too old to come again is forgotten", () => {
  let now = 0;
  const updates = new UpdateDeduplicator(10, () => now);
  for (let id = 1; id <= UpdateDeduplicator.CLEANUP_INTERVAL; id++) {
    now = id;
    updates.isDuplicate(id, "1", id);
  }
  expect(updates.cacheSize).toBe(10);
});
