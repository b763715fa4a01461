import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { EventDiffStats } from "./event-package-metadata.ts";

export interface EventPackageCsvs {
  readonly blockCount: number;
  readonly diffStats: EventDiffStats;
}

/**
 * Writes what a datastore holds after an event, and what the event changed. With the path of an older package's
 * `blocks.csv`, the changes are those since that package instead of those that the import found in the vault.
 */
export async function streamEventPackageCsvs(
  _csvPath: string,
  _diffCsvPath: string,
  _context: PipelineContext,
  _expectedBlocks?: number,
  _skipDiff = false,
  _olderBlocksCsvPath?: string,
): Promise<EventPackageCsvs> {
  throw new Error("Not written yet");
}
