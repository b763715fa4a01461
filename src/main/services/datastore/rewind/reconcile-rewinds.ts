import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { faultInjector } from "../../../features/import-v2/packages/fault-injector.ts";
import { FAULT_LABELS } from "../../../features/import-v2/packages/fault-labels.ts";
import type { RewindEffects } from "./rewind-effects.ts";
import {
  advanceRewindCommitPhase,
  deleteRewindCommitMarker,
  readAllRewindCommitMarkers,
} from "./rewind-journal.ts";
import { type RewindCommitMarker, type RewindCommitPhase, RewindCommitPhaseSchema } from "./rewind-marker.ts";
import { classifyRewindWitnesses, RewindReconcileCorruptionError } from "./rewind-witnesses.ts";

// Whoever calls these functions holds the vault's write gate.

export interface RewindReconcileOutcome {
  readonly importId: string;
  readonly phaseAtCrash: RewindCommitPhase;
  readonly outcome: "rolled-back" | "rolled-forward";
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-reconcile");

/** Ends or undoes the rewinds that a crash has interrupted. */
export async function reconcileRewindCommitJournals(
  datastoreDir: string,
  effects: RewindEffects,
): Promise<RewindReconcileOutcome[]> {
  const outcomes: RewindReconcileOutcome[] = [];
  for (const marker of await readAllRewindCommitMarkers(datastoreDir)) {
    outcomes.push(await reconcileRewindCommitMarker(datastoreDir, marker, effects));
  }
  return outcomes;
}

export async function reconcileRewindCommitMarker(
  datastoreDir: string,
  marker: RewindCommitMarker,
  effects: RewindEffects,
): Promise<RewindReconcileOutcome> {
  const { importId, phase, targetSequence, sourceTipSequence, newEventSequence } = marker;
  log.info("Reconciling rewind commit marker", {
    datastoreDir,
    importId,
    phase,
    targetSequence,
    sourceTipSequence,
    newEventSequence,
  });
  if (isWritten(marker, effects)) {
    await completeRewind(datastoreDir, marker, effects);
    return { importId, phaseAtCrash: phase, outcome: "rolled-forward" };
  }
  await effects.rollbackStagedPackage(marker);
  await deleteRewindCommitMarker(datastoreDir, importId);
  return { importId, phaseAtCrash: phase, outcome: "rolled-back" };
}

/** Does what is still to be done once the blocks of a rewind are written. */
export async function completeRewind(
  datastoreDir: string,
  marker: RewindCommitMarker,
  effects: RewindEffects,
): Promise<void> {
  const { importId, phase } = marker;
  const phases = RewindCommitPhaseSchema.options;
  const hasReached = (other: RewindCommitPhase) => phases.indexOf(phase) >= phases.indexOf(other);
  if (!hasReached("event-recorded")) {
    await effects.rollForwardCommitPackageAndEventRow(marker);
    await advanceRewindCommitPhase(datastoreDir, importId, "event-recorded");
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_AFTER_EVENT_COMMIT);
  }
  if (!hasReached("vectors-cleared")) {
    await effects.rollForwardResourceManifest(marker);
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_BEFORE_VECTORS_CLEARED);
    await effects.clearRemovedVectors(marker);
    await advanceRewindCommitPhase(datastoreDir, importId, "vectors-cleared");
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_AFTER_VECTORS_CLEARED);
  }
  effects.restoreTags(marker);
  await effects.discardSidecar(marker);
  await deleteRewindCommitMarker(datastoreDir, importId);
}

/**
 * The vault's own note is certain. Without one, the database may have been rebuilt from packages that the rewind had
 * already reached; one that was put back from an older copy holds neither state any more, and has never been rewound.
 */
function isWritten(marker: RewindCommitMarker, effects: RewindEffects): boolean {
  if (effects.isWritten(marker)) return true;
  try {
    return classifyRewindWitnesses(marker, effects.probeLiveBlockState(marker)) === "state-n";
  } catch (error) {
    if (!(error instanceof RewindReconcileCorruptionError)) throw error;
    const { importId, datastoreGuid } = marker;
    log.warn("The vault does not hold the blocks of an interrupted rewind", {
      datastoreGuid,
      importId,
      detail: error.detail,
    });
    return false;
  }
}
