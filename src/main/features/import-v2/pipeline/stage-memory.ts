import {
  type ImportMemoryTelemetrySummary,
  summarizeMemoryTelemetry,
} from "../../../libs/import-memory-telemetry.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { resolveMemoryTelemetryOptions } from "../framework/memory-telemetry-options.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import {
  buildStageMemorySnapshot,
  captureMemoryUsage,
  type StageMemoryReading,
} from "../framework/stage-memory-snapshot.ts";

type Reading = Pick<StageMemoryReading, "stage" | "phase" | "before" | "durationMs"> &
  Partial<Pick<StageMemoryReading, "memory">>;

/** Adds what a stage needs of memory to the import's record, and warns when that is a lot. */
export async function recordStageMemory(
  context: PipelineContext,
  reading: Reading,
): Promise<ImportMemoryTelemetrySummary | null> {
  const { stage, phase } = reading;
  const options = resolveMemoryTelemetryOptions();
  const snapshot = buildStageMemorySnapshot({
    ...reading,
    memory: reading.memory ?? captureMemoryUsage(),
    options,
    ...(await describeTempDb(context, reading)),
  });
  context.recordMemoryTelemetry(snapshot, options);
  for (const { code, metric, actualBytes, thresholdBytes } of snapshot.thresholds) {
    context.pushWarning({
      stage,
      code,
      message: `Stage ${stage} exceeded ${metric} warning budget`,
      details: { phase, metric, actualBytes, thresholdBytes },
    });
  }
  return summarizeMemoryTelemetry(context.memoryTelemetry);
}

async function describeTempDb(
  context: PipelineContext,
  { stage, phase }: Reading,
): Promise<Pick<StageMemoryReading, "tempDb" | "collectionWarnings">> {
  try {
    return { tempDb: await context.tempDb.getMemoryShapeSummary() };
  } catch (error) {
    const reason = messageOf(error);
    context.pushWarning({
      stage,
      code: "MEMORY_TELEMETRY_PARTIAL",
      message: `Memory telemetry captured without TempDB shape: ${reason}`,
      details: { phase },
    });
    return { collectionWarnings: [reason] };
  }
}
