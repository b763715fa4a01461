/*
 * Checks the cache against its limits on bytes, on the number of contents and on age, and the ways
 * of dropping entries. Fake timers stand in for the clock, since both the order of eviction and
 * the expiry of metadata are read from `Date.now()`. Real timers return after each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { FileSystemCache } from "./file-system-cache.ts";

const MIB = 1024 ** 2;
const stat = { size: 1, created: 1, modified: 1, isDirectory: false, isFile: true };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("contents", () => {
  it("evicts what was used longest ago when the bytes run out", () => {
    const cache = new FileSystemCache(3 * MIB);
    for (const path of ["a", "b", "c"]) {
      cache.set(path, new Uint8Array(MIB));
      cache.setMetadata(path, stat);
      // Without a step of the clock the three would tie, and reading "a" would not make it newer
      // than "b".
      vi.advanceTimersByTime(1);
    }
    cache.get("a");
    // An empty content takes no bytes, so it fits into a full cache without evicting anything.
    cache.set("d", "");
    expect(cache.getStats()).toMatchObject({
      contentEntries: 4,
      currentSize: 3 * MIB,
      utilizationPercent: 100,
    });
    cache.set("e", "x");
    expect(["a", "b", "c", "d", "e"].filter((path) => cache.get(path) !== undefined)).toEqual([
      "a",
      "c",
      "d",
      "e",
    ]);
    expect(cache.getMetadata("b")).toBeUndefined();
  });

  it("holds no more than the allowed number", () => {
    const cache = new FileSystemCache(MIB, 2);
    for (const path of ["a", "b", "c"]) cache.set(path, path);
    expect([cache.get("a"), cache.get("b"), cache.get("c")]).toEqual([undefined, "b", "c"]);
  });

  it("keeps neither large files nor their older versions", () => {
    const cache = new FileSystemCache();
    // The sign takes three bytes: 349,525 of them make 1,048,575, one below the limit, and "ab"
    // then goes one above it.
    cache.set("a", "€".repeat(MIB / 3));
    expect(cache.get("a")).toBeDefined();
    cache.set("a", `${"€".repeat(MIB / 3)}ab`);
    expect(cache.get("a")).toBeUndefined();
    expect(cache.getStats().currentSize).toBe(0);
  });

  it("forgets paths, folders and patterns", () => {
    const cache = new FileSystemCache();
    for (const path of ["old/a", "old/b", "old-2/a", "c.md", "d.md"]) cache.set(path, "x");
    cache.setMetadata("e.md", stat);
    expect(cache.invalidatePrefix("old/")).toBe(2);
    expect(cache.invalidateBatch(["old-2/a", "missing"])).toBe(1);
    cache.invalidatePattern(/\.md$/g);
    expect(cache.getStats()).toMatchObject({ contentEntries: 0, metadataEntries: 0, currentSize: 0 });
  });
});

it("metadata expires", () => {
  const cache = new FileSystemCache();
  cache.setMetadata("a", stat);
  cache.setMetadata("b", stat);
  // An entry expires only when it is older than the limit, not at exactly 300,000 ms.
  vi.advanceTimersByTime(300_000);
  expect(cache.getMetadata("a")).toEqual(stat);
  vi.advanceTimersByTime(1);
  expect(cache.getMetadata("a")).toBeUndefined();
  // Reading "a" has already removed it, so only "b" is left to prune.
  expect(cache.pruneExpiredMetadata()).toBe(1);
});
