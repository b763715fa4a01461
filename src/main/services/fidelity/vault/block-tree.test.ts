import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import type { FidelityPipelineInput } from "../pipeline/fidelity-pipeline-input.ts";
import type { FidelityPipelinePorts } from "../pipeline/fidelity-pipeline-ports.ts";
import type { FidelityStageTelemetry } from "../pipeline/stage-telemetry.ts";
import { assembleBlockTree, toBlockTreeRow } from "./assemble-block-tree.ts";
import type { BlockSideStats } from "./block-side-stats.ts";
import { buildFallbackAnalysis } from "./build-fallback-analysis.ts";
import { buildFidelityBlockTree } from "./build-fidelity-block-tree.ts";
import { FidelityVaultQueries } from "./fidelity-vault-queries.ts";
import { readBlockSideStats } from "./read-block-side-stats.ts";

type Row = readonly [_id: number, container: number | null, content: string, sequence?: number];

const rowsOf = (rows: readonly Row[]) =>
  rows.map(([_id, container, content, sequence = 0]) =>
    toBlockTreeRow({
      _id,
      container,
      content,
      sequence,
      source_uid: `uid-${_id % 10}`,
      metadata: '{"a":1}',
      is_boundary: 0,
      structure_type: "sequence",
      ctime: 1,
      mtime: 1,
      annotations_blocks: `[{"id":${_id}}]`,
      annotations_marks: "{",
    }),
  );

function fillVault(contents: readonly string[]) {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", {
    guid: "notes",
    datasource: addRow(vault, "datasource", {}),
  });
  let container: number | null = null;
  for (const content of contents) container = addRow(vault, "block", { datastore, container, content });
  return vault.raw;
}

it("puts a subtree's texts together in reading order", () => {
  const tree = assembleBlockTree(
    rowsOf([
      [1, 0, ""],
      [4, 1, "third", 1],
      [2, 1, "first"],
      [3, 1, "second"],
      [13, 99, "stray"],
      [14, 13, "below"],
    ]),
  );
  const [root] = tree.roots;
  expect(tree.roots).toHaveLength(1);
  expect(root?.allContent).toBe("\nfirst\nsecond\nthird");
  expect(root?.allAnnotationBlocks.map(({ id }) => id)).toEqual([1, 2, 3, 4]);
  expect(root?.allAnnotationMarks).toEqual([]);
  expect(root?.metadata).toEqual({ a: 1 });
  expect(tree.byId.get(13)?.allContent).toBe("stray\nbelow");
  expect(tree.bySourceUid.get("uid-3")?.block._id).toBe(13);
});

it("holds a tree that is deeper than the stack", () => {
  const depth = 20_000;
  const rows = Array.from({ length: depth }, (_, index): Row => [index + 1, index || null, "x"]);
  expect(assembleBlockTree(rowsOf(rows)).roots[0]?.allContent).toHaveLength(2 * depth - 1);
});

it("refuses blocks that contain each other", () => {
  const rows = rowsOf([
    [1, null, "root"],
    [2, 3, ""],
    [3, 2, "text"],
  ]);
  expect(() => assembleBlockTree(rows)).toThrow("Block tree cycle detected at block 3");
});

it("measures the vault by one statement, or row by row", () => {
  const vault = new FidelityVaultQueries(fillVault(["Tea", "  ", "Green"]));
  const stats = { totalBlocks: 3, rootBlocks: 1, nonEmptyBlockRate: 2 / 3 };
  expect(readBlockSideStats(vault, "notes")).toEqual(stats);
  const rowByRow = {
    resolveDatastoreId: vault.resolveDatastoreId.bind(vault),
    queryBlocksByDatastoreId: vault.queryBlocksByDatastoreId.bind(vault),
  };
  expect(readBlockSideStats(rowByRow, "notes")).toEqual(stats);
  expect(() => readBlockSideStats(vault, "missing")).toThrow("Datastore not found: missing");
});

const INPUT = {
  datasourceName: "pdf",
  correlationId: "import-1",
  datastoreGuid: "notes",
} as FidelityPipelineInput;
const STATS = { totalBlocks: 1, rootBlocks: 1, nonEmptyBlockRate: 1 };
const buildBlockTree = () => buildFidelityBlockTree(new FidelityVaultQueries(fillVault(["Tea"])), "notes");
const failToCount = (): BlockSideStats => {
  throw new Error("locked");
};

it.each<
  [string, Partial<FidelityPipelinePorts>, BlockSideStats | undefined, Partial<FidelityStageTelemetry>]
>([
  [
    "what is known already",
    { buildFallbackStats: failToCount },
    STATS,
    { details: { ...STATS, statsSource: "preflight" } },
  ],
  [
    "a count",
    { buildFallbackStats: () => STATS },
    undefined,
    { details: { statsSource: "Fallback aggregate stats" } },
  ],
  ["the tree", { buildFallbackStats: () => null, buildBlockTree }, undefined, { details: STATS }],
  ["nothing", {}, undefined, { status: "skipped", code: "FIDELITY_FALLBACK_STATS_UNAVAILABLE" }],
  ["a failure", { buildFallbackStats: failToCount }, undefined, { status: "failed", message: "locked" }],
])("always has a result without the source, from %s", (_, ports, preflight, fallback) => {
  const warnings = ["earlier"];
  const { result } = buildFallbackAnalysis(INPUT, ports, warnings, {}, preflight);
  expect(result).toMatchObject({ analysisType: "fallback", importId: "import-1", telemetry: { fallback } });
  expect(result.fallbackStats?.warningCount).toBe(warnings.length);
  const { status } = fallback;
  expect(warnings.slice(1)).toEqual(status === "failed" ? ["Fallback aggregate stats failed: locked"] : []);
});
