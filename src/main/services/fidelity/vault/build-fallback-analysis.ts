import { messageOf } from "../../../libs/message-of.ts";
import type { FidelityPipelineInput } from "../pipeline/fidelity-pipeline-input.ts";
import type { FidelityPipelineOutcome } from "../pipeline/fidelity-pipeline-outcome.ts";
import type { FidelityPipelinePorts } from "../pipeline/fidelity-pipeline-ports.ts";
import { endStage, type FidelityTelemetry } from "../pipeline/stage-telemetry.ts";
import type { BlockSideStats } from "./block-side-stats.ts";
import { countBlocks } from "./read-block-side-stats.ts";

type StatsPorts = Pick<FidelityPipelinePorts, "buildBlockTree" | "buildFallbackStats">;

const NO_BLOCKS: BlockSideStats = { totalBlocks: 0, rootBlocks: 0, nonEmptyBlockRate: 0 };

/** Says what can be said without the source. Never fails: what went wrong is among the warnings. */
export function buildFallbackAnalysis(
  input: FidelityPipelineInput,
  ports: StatsPorts,
  warnings: string[],
  telemetry: FidelityTelemetry = {},
  preflight?: BlockSideStats,
): FidelityPipelineOutcome {
  const startedAt = Date.now();
  const label = ports.buildFallbackStats ? "Fallback aggregate stats" : "Fallback block tree stats";
  let stats: BlockSideStats | undefined;
  try {
    stats = preflight ?? readStats(input.datastoreGuid, ports);
    telemetry.fallback = stats
      ? endStage("completed", startedAt, {
          details: { ...stats, statsSource: preflight ? "preflight" : label },
        })
      : endStage("skipped", startedAt, {
          code: "FIDELITY_FALLBACK_STATS_UNAVAILABLE",
          message: "No fallback stats or block tree builder provided",
        });
  } catch (error) {
    const message = messageOf(error);
    warnings.push(`${label} failed: ${message}`);
    telemetry.fallback = endStage("failed", startedAt, { code: "FIDELITY_FALLBACK_STATS_FAILED", message });
  }
  return buildFallbackResult(input, warnings, stats, telemetry);
}

export function buildFallbackResult(
  { datasourceName, correlationId, datastoreGuid }: FidelityPipelineInput,
  warnings: readonly string[],
  { totalBlocks, rootBlocks, nonEmptyBlockRate }: BlockSideStats = NO_BLOCKS,
  telemetry: FidelityTelemetry = {},
): FidelityPipelineOutcome {
  return {
    result: {
      analysisType: "fallback",
      generatedAt: new Date().toISOString(),
      pluginId: datasourceName,
      importId: correlationId,
      datastoreGuid,
      dimensions: null,
      aggregate: null,
      overallGrade: null,
      categoryResults: null,
      fileResults: null,
      telemetry,
      fallbackStats: {
        totalBlocks,
        rootBlocks,
        nonEmptyBlockRate,
        warningCount: warnings.length,
        errorCount: 0,
      },
    },
    warnings,
  };
}

function readStats(datastoreGuid: string, { buildFallbackStats, buildBlockTree }: StatsPorts) {
  const stats = buildFallbackStats?.(datastoreGuid);
  if (stats) return stats;
  const tree = buildBlockTree?.(datastoreGuid);
  // Whatever has no container here is a root, as in the tree.
  return tree && countBlocks(tree.all.map(({ block }) => block));
}
