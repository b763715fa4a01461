/*
 * Checks that counts are read from a summary as well as from structured content, and that buckets
 * become one record by key. Results with entries but no count give undefined.
 */
import { expect, it } from "vitest";
import { readCounts } from "./read-counts.ts";

const buckets = [
  { key: "2020-01", count: 106 },
  { key: "2020-02", count: 108 },
];

it.each([
  [
    { hits: [], summary: { buckets } },
    { "2020-01": 106, "2020-02": 108 },
  ],
  [
    { structuredContent: { buckets }, text: "" },
    { "2020-01": 106, "2020-02": 108 },
  ],
  [{ hits: [], summary: { count: 7 } }, { count: 7 }],
  [{ hits: [], summary: { returnedCount: 0 } }, undefined],
  [{ structuredContent: { results: [] } }, undefined],
])("tells what was counted, and leaves what was looked for to others: %j", (result, counts) => {
  expect(readCounts(result)).toEqual(counts);
});
