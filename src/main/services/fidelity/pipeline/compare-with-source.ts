import { basename } from "node:path";
import type { DimensionMap, DimensionResult } from "../../../../../shared/fidelity/dimension-result.ts";
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import { aggregateFileAnalyses } from "../compare/aggregate-file-analyses.ts";
import { computeByteFootprint } from "../compare/byte-footprint.ts";
import { buildCategorySummaries } from "../compare/category-summaries.ts";
import { applyGates, evaluateGates, FIDELITY_GATES } from "../compare/evaluate-gates.ts";
import { computeOverallGrade } from "../compare/overall-grade.ts";
import { runComparators } from "../compare/run-comparators.ts";
import { collectSortedIssues, sortIssues } from "../compare/sort-issues.ts";
import { analyzeSource } from "../inventory/analyze-source.ts";
import type { FidelityPipelineInput } from "./fidelity-pipeline-input.ts";
import type { FidelityPipelinePorts } from "./fidelity-pipeline-ports.ts";

/** A large source can have as many findings as records. Whoever reads the result has counts of all of them. */
const KEPT_PER_LIST = 50;

/** Holds an import's source against the blocks that were made from it. */
export async function compareWithSource(
  { datasourceName, datastoreGuid, correlationId, sourceFilePath }: FidelityPipelineInput,
  { buildBlockTree }: Pick<FidelityPipelinePorts, "buildBlockTree">,
  pluginVersion: string | undefined,
): Promise<FidelityAnalysisResult> {
  const inventory = await analyzeSource(datasourceName, sourceFilePath, pluginVersion);
  const tree = buildBlockTree?.(datastoreGuid);
  if (!inventory || !tree) throw new Error("There is nothing to compare");
  const dimensions = applyGates(runComparators(inventory, tree), FIDELITY_GATES);
  const footprint = computeByteFootprint(inventory, tree.all);
  const { passed, failures } = evaluateGates(dimensions, FIDELITY_GATES);
  const aggregate = aggregateFileAnalyses([{ dimensions, footprint, passed }]);
  const { filePath, fileSize, fileHash, recordCount, versionStamp } = inventory;
  return {
    analysisType: "full",
    generatedAt: new Date().toISOString(),
    ...{ pluginId: datasourceName, importId: correlationId, datastoreGuid },
    dimensions: shortenAll(dimensions),
    aggregate: { ...aggregate, dimensions: shortenAll(aggregate.dimensions) },
    overallGrade: computeOverallGrade(dimensions),
    categoryResults: buildCategorySummaries(dimensions),
    fileResults: [
      {
        ...{ fileName: basename(filePath), fileSize, fileHash, recordCount, versionStamp },
        ...{ passed, failures, footprint },
        issues: collectSortedIssues(dimensions).slice(0, KEPT_PER_LIST),
      },
    ],
    fallbackStats: null,
  };
}

const shortenAll = (dimensions: DimensionMap): DimensionMap =>
  Object.fromEntries(Object.entries(dimensions).map(([id, result]) => [id, shorten(result)]));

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
