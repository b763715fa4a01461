/*
 * Collects the evidence of one import and hands it on to be evaluated. The vault is counted first,
 * since the counts, or the warning left by a failed count, belong to the evidence. The `warnings`
 * array is the caller's and is added to in place.
 */
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";
import type { NativeEvaluationResult } from "../../../../../shared/fidelity/native-evaluation.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { NormalizedCounts } from "../counters/normalized-counts.ts";
import type { FidelityPipelineInput } from "../pipeline/fidelity-pipeline-input.ts";
import type { FidelityPipelinePorts } from "../pipeline/fidelity-pipeline-ports.ts";
import { buildNativeEvaluationEvidence } from "./build-native-evaluation-evidence.ts";
import { runNativeEvaluator } from "./run-native-evaluator.ts";

/**
 * The one port needed here; it may be left out, so `{}` will do.
 */
type CounterPort = Pick<FidelityPipelinePorts, "buildNativeCounters">;

/** Grades an import by whether what its importer counted in the source arrived in the vault. */
export function evaluateNativeImportQuality(
  input: FidelityPipelineInput,
  ports: CounterPort,
  warnings: string[],
  pluginManifest: Pick<PluginManifest, "version"> | null,
): NativeEvaluationResult {
  const normalizedCounts = countInVault(input.datastoreGuid, ports, warnings);
  const evidence = buildNativeEvaluationEvidence({
    datasourceName: input.datasourceName,
    datastoreGuid: input.datastoreGuid,
    operationCorrelationId: input.correlationId,
    eventSequence: input.eventSequence,
    eventPackagePath: input.eventPackagePath,
    sourceFilePath: input.sourceFilePath,
    pluginVersion: pluginManifest?.version ?? null,
    report: input.evaluationReport,
    normalizedCounts,
    warnings,
  });
  return runNativeEvaluator(evidence);
}

function countInVault(
  datastoreGuid: string,
  ports: CounterPort,
  warnings: string[],
): NormalizedCounts | null {
  // A failed count must not stop the evaluation: the error becomes a warning and the counts become
  // `null`.
  try {
    // A port that is not there gives `null` too, but without a warning.
    return ports.buildNativeCounters?.(datastoreGuid) ?? null;
  } catch (error) {
    warnings.push(`Native normalized counters failed: ${messageOf(error)}`);
    return null;
  }
}
