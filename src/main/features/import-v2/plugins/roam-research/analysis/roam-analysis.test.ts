/*
 * Runs a small made-up graph through `RoamAnalysis` and checks the numbers, then merges the result
 * with a second graph. The helper `analyze` does what a caller has to do: it gives uids their
 * places, adds the rows and summarizes at the end. Both tests share `HOME`, so neither may change
 * it.
 */
import { expect, it } from "vitest";
import type { RoamCsvRow } from "../edn/roam-csv-table.ts";
import { readRowText } from "../entities/build-roam-row-entity-info.ts";
import { mergeRoamAnalyses } from "./merge-roam-analyses.ts";
import { RoamAnalysis } from "./roam-analysis.ts";

function analyze(...rows: readonly RoamCsvRow[]) {
  // Parents are listed too, so "gone" gets a place though it has no row. Pages add an undefined
  // entry, which takes up a place that no row uses.
  const uids = [...new Set(rows.flatMap(({ uid, parent }) => [uid, parent]))];
  const placeOf = (uid: string | undefined) => uids.indexOf(uid);
  const analysis = new RoamAnalysis(uids.length);
  for (const row of rows) {
    // Without this check, a page would get the place of the undefined entry as its parent and
    // count as a block in the outline.
    const parentPlace = row.parent ? placeOf(row.parent) : undefined;
    analysis.add(row, readRowText(row), { place: placeOf(row.uid), parentPlace });
  }
  return analysis.summarize({ format: "edn", fileName: "a.csv", fileSizeBytes: 10, graphName: "home" });
}

/**
 * Holds one edge case per row or so: "p" was edited before it was created, "q" is a daily note
 * without blocks, "c" is empty and "d" has a missing parent.
 */
const HOME = analyze(
  {
    uid: "p",
    title: "Work/Plans",
    "create-time": "2021-02-01T00:00:00.000Z",
    "edit-time": "2021-01-01T00:00:00.000Z",
  },
  { uid: "q", title: "2021-02-03", "create-time": "2021-02-03T13:00:00.000Z" },
  { uid: "a", parent: "p", string: "See [[q]] #tag ((b))", order: "0", refs: "q b", ":block/heading": "3" },
  { uid: "b", parent: "a", string: "{{[[TODO]]}} ![](local-asset://g/a.png)", order: "7" },
  { uid: "c", parent: "a", string: "", order: "1" },
  { uid: "d", parent: "gone", string: "Name:: {{youtube: https://v.example}}", order: "2" },
);

// The depths are 1 for "a" and "d", 2 for "b" and "c", hence the average of 1.5. "d" gets 1
// because its missing parent counts as 0.
it("counts what a graph holds", () => {
  expect(HOME).toMatchObject({
    totalRows: 6,
    totalPages: 2,
    totalBlocks: 4,
    temporal: {
      earliestCreated: "2021-02-01T00:00:00.000Z",
      dateSpanDays: 3,
      missingCreateTimeCount: 4,
      createdByMonth: { "2021-02": 2 },
    },
    pageStructure: {
      dailyNoteCount: 1,
      namespacePageCount: 1,
      emptyPageCount: 1,
      perPageBlockCounts: [1, 0],
      namespacePrefixes: { Work: 1 },
    },
    // The link to TODO counts, as it does for Roam.
    graphTopology: { pageRefCount: 2, blockRefCount: 1, hashtagCount: 1, maxRefsPerBlock: 3 },
    hierarchy: { depthDistribution: { 1: 2, 2: 2 }, maxDepth: 2, avgDepth: 1.5, maxBlockOrder: 7 },
    contentStructure: { emptyContentCount: 1 },
    blockMetadata: { headingDistribution: { h3: 1 }, totalHeadingBlocks: 1 },
    contentFeatures: { todoCount: 1, localAssetCount: 1, attributeCount: 1, totalEmbedCount: 1 },
    dataQuality: { orphanBlockCount: 1, editBeforeCreateCount: 1, emptyContentCount: 1 },
  });
});

it("joins what it counted in several graphs", () => {
  const other = analyze({ uid: "x", title: "X", "create-time": "2021-02-11T00:00:00.000Z" });
  // The days run from the first of February in one graph to the eleventh in the other.
  expect(mergeRoamAnalyses([HOME, other])).toMatchObject({
    totalPages: 3,
    temporal: { latestCreated: "2021-02-11T00:00:00.000Z", dateSpanDays: 10 },
    pageStructure: { perPageBlockCounts: [1, 0, 0], blocksPerPageStats: { max: 1, avg: 0.33 } },
    hierarchy: { avgDepth: 1.5, maxBlockOrder: 7 },
  });
  expect(() => mergeRoamAnalyses([])).toThrow("at least one analysis is required");
});
