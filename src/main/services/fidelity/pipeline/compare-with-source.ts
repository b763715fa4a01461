/*
 * Reads each source file into an inventory, splits the vault's block tree among the inventories
 * and runs the comparators and gates on every pair. The results per file are then aggregated,
 * graded and summarised into one analysis. Grade and summaries come from the full findings; only
 * the lists that go into the result are cut. Whatever prevents a comparison is thrown, and
 * runFidelityPipeline then falls back to the vault alone.
 */
import { basename } from "node:path";
import type { DimensionMap, DimensionResult } from "../../../../../shared/fidelity/dimension-result.ts";
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import { computeOverallGrade } from "../../../../../shared/fidelity/overall-grade.ts";
import { aggregateFileAnalyses } from "../compare/aggregate-file-analyses.ts";
import { computeByteFootprint } from "../compare/byte-footprint.ts";
import { buildCategorySummaries } from "../compare/category-summaries.ts";
import { applyGates, evaluateGates, FIDELITY_GATES } from "../compare/evaluate-gates.ts";
import { runComparators } from "../compare/run-comparators.ts";
import { collectSortedIssues, sortIssues } from "../compare/sort-issues.ts";
import { type SourceFile, splitByFile } from "../compare/split-by-file.ts";
import { analyzeSource } from "../inventory/analyze-source.ts";
import { refuseAboveLimit } from "../inventory/eager-limit.ts";
import { sumFileSizes } from "../inventory/list-source-files.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { FidelityPipelineInput } from "./fidelity-pipeline-input.ts";
import type { FidelityPipelinePorts } from "./fidelity-pipeline-ports.ts";

/** A large source can have as many findings as records. Whoever reads the result has counts of all of them. */
const KEPT_PER_LIST = 50;

/** Holds an import's source against the blocks that were made from it. */
export async function compareWithSource(
  input: FidelityPipelineInput,
  { buildBlockTree }: Pick<FidelityPipelinePorts, "buildBlockTree">,
  pluginVersion: string | undefined,
): Promise<FidelityAnalysisResult> {
  const inventories = await analyzeFiles(input, pluginVersion);
  const tree = buildBlockTree?.(input.datastoreGuid);
  // No inventories means that there was no source path or that no file yielded one. An error is
  // needed here, since an empty comparison would be taken for a completed one.
  if (inventories.length === 0 || !tree) throw new Error("There is nothing to compare");
  const files = splitByFile(inventories, tree).map(compareFile);
  const aggregate = aggregateFileAnalyses(files);
  // A single file keeps its own dimensions; the aggregate's are used from two files on.
  const dimensions = files.length === 1 ? files[0]!.dimensions : aggregate.dimensions;
  // The grade is computed from the uncut dimensions, so 200 issues weigh as 200 although 50 are
  // listed. The totals for tags and resources are added up over all inventories, also those beyond
  // the files that are described.
  return {
    analysisType: "full",
    generatedAt: new Date().toISOString(),
    pluginId: input.datasourceName,
    importId: input.correlationId,
    datastoreGuid: input.datastoreGuid,
    dimensions: shortenAll(dimensions),
    aggregate: { ...aggregate, dimensions: shortenAll(aggregate.dimensions) },
    overallGrade: computeOverallGrade(dimensions),
    categoryResults: buildCategorySummaries(dimensions, {
      totalRecords: aggregate.totalRecords,
      matchedRecords: aggregate.totalBlocks,
      totalSourceTags: sumOver(inventories, ({ records }) => sumOver(records, ({ tags }) => tags.length)),
      totalSourceResources: sumOver(inventories, ({ resources }) => resources.total),
    }),
    fileResults: files.slice(0, KEPT_PER_LIST).map(describeFile),
    fallbackStats: null,
  };
}

/** One after the other: each is in memory as a whole. */
async function analyzeFiles(
  { datasourceName, sourceFilePath, furtherSourceFiles = [] }: FidelityPipelineInput,
  pluginVersion: string | undefined,
): Promise<SourceInventory[]> {
  if (sourceFilePath === null) return [];
  const paths = [sourceFilePath, ...furtherSourceFiles];
  // The sizes are added up and checked before the first file is read, so many middling files are
  // refused like one huge file.
  refuseAboveLimit(`${datasourceName} source`, sumFileSizes(paths));
  const inventories: SourceInventory[] = [];
  for (const path of paths) {
    const inventory = await analyzeSource(datasourceName, path, pluginVersion);
    // A file without an inventory is left out and the others are still compared.
    if (inventory) inventories.push(inventory);
  }
  return inventories;
}

type ComparedFile = ReturnType<typeof compareFile>;

/**
 * The gates are used twice: applyGates settles the dimensions, and evaluateGates draws passed and
 * failures from these settled ones, so the order matters.
 */
function compareFile({ inventory, tree, matching }: SourceFile) {
  const dimensions = applyGates(runComparators(inventory, tree, matching), FIDELITY_GATES);
  const footprint = computeByteFootprint(inventory, tree.all);
  return { inventory, dimensions, footprint, ...evaluateGates(dimensions, FIDELITY_GATES) };
}

/**
 * The inventory itself stays behind, and only its key figures go into the result.
 */
function describeFile({ inventory, dimensions, footprint, passed, failures }: ComparedFile) {
  const { filePath, fileSize, fileHash, recordCount, versionStamp } = inventory;
  return {
    fileName: basename(filePath),
    fileSize,
    fileHash,
    recordCount,
    versionStamp,
    passed,
    failures,
    footprint,
    issues: collectSortedIssues(dimensions).slice(0, KEPT_PER_LIST),
  };
}

const sumOver = <Item>(items: readonly Item[], count: (item: Item) => number): number =>
  items.reduce((sum, item) => sum + count(item), 0);

const shortenAll = (dimensions: DimensionMap): DimensionMap =>
  Object.fromEntries(Object.entries(dimensions).map(([id, result]) => [id, shorten(result)]));

/**
 * Issues are sorted before they are cut, so the 50 that stay are the first in sorted order and not
 * the first found. In the detail only arrays are cut; counts and other values pass unchanged.
 */
const shorten = ({ detail, issues, ...verdict }: DimensionResult): DimensionResult => ({
  ...verdict,
  detail: Object.fromEntries(
    Object.entries(detail).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.slice(0, KEPT_PER_LIST) : value,
    ]),
  ),
  issues: sortIssues(issues).slice(0, KEPT_PER_LIST),
});
