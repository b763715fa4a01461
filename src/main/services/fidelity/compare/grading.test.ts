import { describe, expect, it } from "vitest";
import type {
  DimensionId,
  DimensionMap,
  FidelityIssue,
} from "../../../../../shared/fidelity/dimension-result.ts";
import { gradeOfScore } from "../../../../../shared/fidelity/fidelity-grade.ts";
import { computeOverallGrade } from "../../../../../shared/fidelity/overall-grade.ts";
import { buildInventory, NO_RESOURCES } from "../inventory/build-inventory.ts";
import { assembleBlockTree } from "../vault/assemble-block-tree.ts";
import { aggregateFileAnalyses } from "./aggregate-file-analyses.ts";
import { computeByteFootprint } from "./byte-footprint.ts";
import { buildCategorySummaries } from "./category-summaries.ts";
import { applyGates, evaluateGates } from "./evaluate-gates.ts";
import { collectSortedIssues } from "./sort-issues.ts";

const issue = (severity: FidelityIssue["severity"], dimension = "tags"): FidelityIssue => ({
  severity,
  dimension,
  description: `${severity} in ${dimension}`,
});

/** Dimensions by their scores, or with more than a score. */
function measured(scores: Partial<Record<DimensionId, number | object>>): DimensionMap {
  const results = Object.entries(scores).map(([id, score]) => [
    id,
    { score: 1, passed: true, detail: {}, issues: [], ...(typeof score === "number" ? { score } : score) },
  ]);
  return Object.fromEntries(results);
}

describe("the grade", () => {
  it.each([
    [0.95, "A"],
    [0.8, "B"],
    [0.5, "C"],
    [0.4999, "D"],
  ])("of %s is %s", (score, grade) => {
    expect(gradeOfScore(score)).toBe(grade);
  });

  it("goes by the components where they were counted, and else by the worst dimension", () => {
    const core = { textPreservation: 0.8, timestamps: 0 };
    expect(computeOverallGrade(measured({ ...core, componentInventory: 1 }))).toBe("B");
    expect(computeOverallGrade(measured(core))).toBe("D");
    expect(computeOverallGrade(measured({ hierarchy: 0 }))).toBeNull();
  });
});

describe("gates", () => {
  it.each([
    [0.89, 0.9, false],
    [1, [0.8, 1.2] as const, true],
    [0.1, null, true],
  ])("a score of %s at %s", (score, gate, passed) => {
    const dimensions = measured({ tags: score, componentInventory: { score: 0.1, passed: false } });
    expect(applyGates(dimensions, { tags: gate })).toMatchObject({
      tags: { passed },
      componentInventory: { passed: false },
    });
    expect(evaluateGates(dimensions, { tags: gate }).passed).toBe(passed);
  });

  it("stop an import that lost one text among thousands", () => {
    const dimensions = measured({ textPreservation: { score: 0.9999, issues: [issue("high")] } });
    expect(evaluateGates(dimensions, { textPreservation: 0.95 }).failures).toHaveLength(1);
  });
});

it("puts the findings of several files together", () => {
  const matching = { detail: { total: 3, matched: 2 } };
  const files = [1, 0.5].map((score) => ({
    dimensions: measured({
      recordMatching: matching,
      textPreservation: { score, passed: score === 1, issues: [issue("low")] },
      componentInventory: 1,
    }),
    passed: score === 1,
  }));
  const { dimensions, ...totals } = aggregateFileAnalyses(files);

  expect(totals).toMatchObject({ totalFiles: 2, totalRecords: 6, totalBlocks: 4, overallPassed: false });
  expect(Object.keys(dimensions)).toEqual(["recordMatching", "textPreservation"]);
  expect(dimensions.textPreservation).toEqual({
    score: 0.75,
    passed: false,
    issues: [issue("low"), issue("low")],
    detail: { filesCount: 2, averageScore: 0.75, minScore: 0.5, maxScore: 1 },
  });
  expect(aggregateFileAnalyses([])).toMatchObject({ totalFiles: 0, dimensions: {}, overallPassed: true });
});

it("lists the gravest issues first, and equal ones by dimension", () => {
  const dimensions = measured({
    tags: { issues: [issue("low"), issue("critical")] },
    recordMatching: { issues: [issue("low", "recordMatching"), issue("medium", "recordMatching")] },
  });
  expect(collectSortedIssues(dimensions).map(({ description }) => description)).toEqual([
    "critical in tags",
    "medium in recordMatching",
    "low in recordMatching",
    "low in tags",
  ]);
});

it("measures how much the vault needs for a source", () => {
  const row = { _id: 1, source_uid: "a", sequence: 0, container: null, is_boundary: 1, structure_type: null };
  const texts = { content: "ä".repeat(300), metadata: `{"note":"${"x".repeat(298)}"}` };
  const times = { ctime: 0, mtime: 0, annotations_blocks: "", annotations_marks: "" };
  const inventory = buildInventory({
    pluginId: "markdown",
    filePath: "/a",
    fileSize: 1000,
    fileHash: "",
    records: [],
    elementPatterns: {},
    resources: { ...NO_RESOURCES, estimatedBinaryBytes: 200 },
    versionStamp: {} as never,
  });
  expect(computeByteFootprint(inventory, assembleBlockTree([{ ...row, ...texts, ...times }]).all)).toEqual({
    sourceSize: 1000,
    normalizedSize: 1100,
    changePct: 10,
    metadataToContentRatio: 0.5,
    blockContentBytes: 600,
    blockMetadataBytes: 300,
    decodedBinaryBytes: 200,
    metadataByField: { note: 300 },
  });
});

describe("what users are told", () => {
  const summarize = (scores: Parameters<typeof measured>[0], category: string) =>
    buildCategorySummaries(measured(scores)).find((summary) => summary.category === category);

  it.each([
    [{ recordMatching: { detail: { total: 0 } } }, "Records", "No records in source", "green", null],
    [
      { recordMatching: { detail: { total: 3, matched: 3 } } },
      "Records",
      "All 3 records imported",
      "green",
      null,
    ],
    [
      { recordMatching: { score: 0.96, detail: { total: 100, matched: 96 }, issues: [issue("critical")] } },
      "Records",
      "96 of 100 records imported",
      "green",
      null,
    ],
    [
      { propertyFlags: 0.6, attributes: 0.7, textPreservation: 0.9 },
      "Content",
      "Content flags need review",
      "yellow",
      null,
    ],
    [
      { textPreservation: { score: 0.4, detail: { averageRatio: 0.404 }, issues: [issue("high")] } },
      "Content",
      "40% text preservation",
      "red",
      "1 issue detected",
    ],
    [{ structuralElements: 0.85 }, "Formatting", "Formatting mostly preserved", "green", null],
    [{ timestamps: 0.85 }, "Dates", "Dates mostly preserved", "green", null],
    [
      { tags: { score: 0.85, issues: [issue("high"), issue("low")] } },
      "Tags",
      "Tags mostly preserved",
      "green",
      "2 issues detected",
    ],
    [
      { resourceExtraction: { score: 0.7, detail: { sourceResourceCount: 3 } } },
      "Media",
      "Some resources extracted",
      "yellow",
      null,
    ],
  ])("%j", (scores, category, label, indicator, note) => {
    expect(summarize(scores, category)).toEqual({ category, label, indicator, note });
  });
});
