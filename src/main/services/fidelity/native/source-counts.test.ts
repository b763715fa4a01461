/*
 * Holds the count readers against one small analysis in which usable numbers stand beside values
 * that must not count. The cases pin down where null, zero and a sum differ.
 */
import { describe, expect, it } from "vitest";
import {
  readCountAt,
  readFirstCount,
  sumCountMapAt,
  sumCountsAt,
  unwrapSourceAnalysis,
} from "./source-counts.ts";

const ANALYSIS = {
  tags: { total: 3.9, negative: -1, text: "4", endless: Number.POSITIVE_INFINITY },
  roles: { user: 10, assistant: 12, note: "many" },
  tools: {},
  notes: { first: "none" },
};

describe("counts in an importer's analysis", () => {
  // 3.9 is cut to 3, not rounded. "constructor" is inherited rather than a key of its own, so that
  // path ends there.
  it.each([
    ["tags.total", 3],
    ["tags.negative", null],
    ["tags.text", null],
    ["tags.endless", null],
    ["tags.missing", null],
    ["tags.total.deeper", null],
    ["tags.constructor.length", null],
  ])("%s counts %s", (path, count) => {
    expect(readCountAt(ANALYSIS, path)).toBe(count);
  });

  it("takes the first path that counts, or adds those that do", () => {
    expect(readFirstCount(ANALYSIS, ["tags.text", "tags.total", "roles.user"])).toBe(3);
    // 3 from 3.9, nothing from the text, 10 from the users: 13.
    expect(sumCountsAt(ANALYSIS, ["tags.total", "tags.text", "roles.user"])).toBe(13);
    expect(sumCountsAt(ANALYSIS, ["tags.text"])).toBeNull();
  });

  it("knows a record of nothing from no record", () => {
    expect(sumCountMapAt(ANALYSIS, "roles")).toBe(22);
    expect(sumCountMapAt(ANALYSIS, "tools")).toBe(0);
    // This record has an entry, but none that counts, so it gives null where the empty one gives
    // 0.
    expect(sumCountMapAt(ANALYSIS, "notes")).toBeNull();
    expect(sumCountMapAt(ANALYSIS, "missing")).toBeNull();
  });

  it("reads an analysis that is wrapped like a bare one", () => {
    expect(unwrapSourceAnalysis({ sourceAnalysis: ANALYSIS })).toBe(ANALYSIS);
    expect(unwrapSourceAnalysis(ANALYSIS)).toBe(ANALYSIS);
  });
});
