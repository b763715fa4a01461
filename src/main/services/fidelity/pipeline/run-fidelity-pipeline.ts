/*
 * Evaluates the importer's own counts first, then tries the comparison with the source, and builds
 * the fallback from the vault if that gave no result. Warnings and telemetry are shared objects
 * that the steps fill as they go, so both ways out carry what happened before.
 */
import { messageOf } from "../../../libs/message-of.ts";
import { SOURCE_ANALYZERS } from "../inventory/source-analyzers.ts";
import { evaluateNativeImportQuality } from "../native/evaluate-native-import-quality.ts";
import type { BlockSideStats } from "../vault/block-side-stats.ts";
import { buildFallbackAnalysis } from "../vault/build-fallback-analysis.ts";
import { BLOCK_ROW_BUDGET } from "../vault/fidelity-vault-queries.ts";
import { compareWithSource } from "./compare-with-source.ts";
import type { FidelityPipelineInput } from "./fidelity-pipeline-input.ts";
import type { FidelityPipelineOutcome } from "./fidelity-pipeline-outcome.ts";
import type { FidelityPipelinePorts } from "./fidelity-pipeline-ports.ts";
import { endStage, type FidelityTelemetry } from "./stage-telemetry.ts";

/**
 * Compares an import with its source where that is possible, and looks at the vault alone where it isn't. Beside that it
 * weighs what the importer itself has counted. An earlier attempt that ended over the source is not repeated.
 */
export async function runFidelityPipeline(
  input: FidelityPipelineInput,
  ports: FidelityPipelinePorts,
  earlierFailure?: string,
): Promise<FidelityPipelineOutcome> {
  const warnings: string[] = [];
  const telemetry: FidelityTelemetry = {};
  const manifest = ports.loadManifest(input.datasourceName);
  const nativeEvaluation = evaluateNativeImportQuality(input, ports, warnings, manifest);
  const startedAt = Date.now();
  // Records a failure without ending the run; control goes on to the fallback.
  const giveUp = (message: string) => {
    warnings.push(`Source comparison failed: ${message}`);
    telemetry.comparison = endStage("failed", startedAt, { code: "FIDELITY_COMPARISON_FAILED", message });
  };

  let preflight: BlockSideStats | undefined;
  // Without a source or an analyzer for it, neither branch runs: that is no failure and adds no
  // warning.
  if (earlierFailure !== undefined) giveUp(earlierFailure);
  else if (input.sourceFilePath !== null && SOURCE_ANALYZERS.has(input.datasourceName)) {
    try {
      // Counts the blocks before the far more costly tree is built. The numbers are kept for the
      // fallback.
      preflight = ports.buildFallbackStats?.(input.datastoreGuid) ?? undefined;
      // An import with exactly maxRows blocks is still compared. One above it is marked as
      // skipped, not failed, and adds no warning here.
      if (preflight && preflight.totalBlocks > BLOCK_ROW_BUDGET.maxRows) {
        const message = `${preflight.totalBlocks} blocks are too many to compare with their source`;
        telemetry.comparison = endStage("skipped", startedAt, { code: "FIDELITY_IMPORT_TOO_LARGE", message });
      } else {
        const compared = await compareWithSource(input, ports, manifest?.version);
        telemetry.comparison = endStage("completed", startedAt);
        return { result: { ...compared, telemetry, nativeEvaluation }, warnings };
      }
    } catch (error) {
      // Takes errors of the block count as well as those of the comparison, such as a source above
      // the size limit.
      giveUp(messageOf(error));
    }
  }
  // Reached after a failure, a skip or where no comparison was possible. preflight is undefined
  // unless the blocks were counted above.
  const { result } = buildFallbackAnalysis(input, ports, warnings, telemetry, preflight);
  return { result: { ...result, nativeEvaluation }, warnings };
}
