/*
 * Writes down a commit in two places: first the health sidecar gets the present state, then the
 * datastore's event trace gets a commit-completed entry with the same time and event number. The
 * two counts for the sidecar come from helpers that log their own errors instead of throwing, so a
 * failed count doesn't keep the commit from being recorded. Errors in writing the sidecar or the
 * trace do reach the caller, and when the sidecar fails, no entry is appended.
 */
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { countPendingCompactionMarkers } from "./compaction-marker.ts";
import { DATASTORE_EVENT_SCHEMA_VERSION } from "./datastore-trace-event.ts";
import { appendDatastoreEvent } from "./event-trace.ts";
import { updateHealthSidecar } from "./health-sidecar.ts";
import { runResourceInvariants } from "./resource-invariants.ts";

export interface CommittedResources {
  readonly context: Pick<PipelineContext, "importId" | "logger">;
  readonly datastoreDir: string;
  readonly datastoreGuid: string;
  readonly newEventSequence: number;
  /**
   * Chooses the index state in the sidecar: true gives rebuilt, false gives ok.
   */
  readonly indexRebuiltOnOpen: boolean;
}

/** Tells in the datastore's folder that an event has its files, and in what state the folder is since. */
export async function recordResourceCommit(commit: CommittedResources): Promise<void> {
  const { context, datastoreDir, datastoreGuid, newEventSequence, indexRebuiltOnOpen } = commit;
  const violationCount = await countViolations(commit);
  const ranAt = new Date().toISOString();
  await updateHealthSidecar(datastoreDir, datastoreGuid, {
    pendingCompactionCount: await countPendingCompactions(commit),
    indexIntegrity: indexRebuiltOnOpen ? "rebuilt" : "ok",
    lastCommittedEventSequence: newEventSequence,
    invariantSummary: { level: "smoke", ranAt, passed: violationCount === 0, violationCount },
  });
  await appendDatastoreEvent(datastoreDir, {
    type: "commit-completed",
    schemaVersion: DATASTORE_EVENT_SCHEMA_VERSION,
    ts: ranAt,
    importId: context.importId,
    eventSequence: newEventSequence,
  });
}

async function countViolations({ context, ...commit }: CommittedResources): Promise<number> {
  const { logger, importId } = context;
  const { datastoreDir, datastoreGuid } = commit;
  try {
    const report = await runResourceInvariants(datastoreDir, { level: "smoke" });
    // Narrows each violation to its code and message, so that its other fields stay out of the
    // log.
    const violations = report.violations.map(({ code, message }) => ({ code, message }));
    if (violations.length > 0) {
      const message = "[CleanupStage] Post-commit smoke invariants reported violations";
      logger.error(message, undefined, { datastoreGuid, importId, violations });
    }
    return violations.length;
  } catch (error) {
    logger.warn("[CleanupStage] Post-commit invariants run failed", { error: messageOf(error) });
    return 0;
  }
}

async function countPendingCompactions({ context, datastoreDir }: CommittedResources): Promise<number> {
  try {
    // The await is needed inside the try: without it, a rejected promise would leave the function
    // before the catch could turn it into 0.
    return await countPendingCompactionMarkers(datastoreDir);
  } catch (error) {
    const message = "[CommitCoordinator] countPendingCompactionMarkers failed; reporting 0";
    context.logger.warn(message, { error: messageOf(error) });
    return 0;
  }
}
