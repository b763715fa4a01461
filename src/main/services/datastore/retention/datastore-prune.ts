/*
 * Removes the snapshots that a plan names as candidates, one after the other. A target is first
 * turned into functions bound to its datastore folder, and the run works through these alone. It
 * looks for a stop or other work before and after planning and again before each candidate, then
 * proves the candidate redundant and removes it in journaled steps. Refusals and failures are
 * collected and the pass goes on; a stop or other work ends it.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { WorkSignal } from "../maintenance/work-signal.ts";
import { deletePruneJournal, writePruneJournal } from "./prune-journal.ts";
import { buildPruneLinkInputs, type PrunedDatastore } from "./prune-link-inputs.ts";
import {
  evaluatePrunePlan,
  type PruneCandidate,
  type PrunePlan,
  type PrunePlanOptions,
  type PruneRefusal,
} from "./prune-plan.ts";
import {
  type PrunedMarker,
  readVerificationFields,
  type VerificationFields,
  writePrunedMarker,
} from "./pruned-marker.ts";
import { revalidateSpan, type SpanValidation } from "./revalidate-span.ts";
import { unlinkSnapshot } from "./unlink-snapshot.ts";

/** What one run works with, all of it about the same datastore. */
export interface DatastorePruneDeps extends WorkSignal {
  readonly logger: NamedLogger;
  buildLivePlan(): Promise<PrunePlan>;
  /**
   * When the span fails, the result names the reason and the event where it failed, which can be
   * another than the one asked about.
   */
  revalidateSpan(sequence: number): Promise<SpanValidation>;
  /**
   * Null refuses the removal even if the span is valid, since there would be nothing to write into
   * the marker.
   */
  readVerificationFields(sequence: number): Promise<VerificationFields | null>;
  writePrunedMarker(sequence: number, marker: PrunedMarker): Promise<void>;
  unlinkSnapshot(sequence: number): Promise<void>;
  writeJournal(sequence: number): Promise<void>;
  deleteJournal(sequence: number): Promise<void>;
  now(): number;
}

export interface DatastorePruneTarget extends PrunedDatastore, WorkSignal {
  readonly options: PrunePlanOptions;
  readonly logger: NamedLogger;
}

export interface PruneRunResult {
  /**
   * False only when the run ended before its pass over the candidates. A pass that removed nothing
   * or was broken off still counts as run.
   */
  readonly ran: boolean;
  /** Whether something was left because others worked in the vault. */
  readonly skippedBusy: boolean;
  /**
   * Set only when the run ended before the pass. A stop during the pass shows in the log, while
   * other work during it does set skippedBusy.
   */
  readonly skippedStopped: boolean;
  readonly prunedSequences: readonly number[];
  /**
   * The sum of what the plan stated for the removed snapshots, not measured anew at the removal.
   */
  readonly reclaimedBytes: number;
  /**
   * Refusals from the proof right before the removal. What the plan itself refused isn't among
   * them.
   */
  readonly refusedAtExecution: readonly PruneRefusal[];
  /** How many snapshots could be removed only in part. */
  readonly errorCount: number;
}

const NOTHING_DONE: PruneRunResult = {
  ran: false,
  skippedBusy: false,
  skippedStopped: false,
  prunedSequences: [],
  reclaimedBytes: 0,
  refusedAtExecution: [],
  errorCount: 0,
};

export function createDatastorePruneDeps({
  options,
  logger,
  isBusy,
  isStopped,
  ...datastore
}: DatastorePruneTarget): DatastorePruneDeps {
  const { datastoreDir } = datastore;
  return {
    logger,
    isBusy,
    isStopped,
    now: Date.now,
    // The inputs are gathered anew at each call, so the plan reflects the datastore at that time.
    buildLivePlan: async () => evaluatePrunePlan(await buildPruneLinkInputs(datastore), options),
    revalidateSpan: (sequence) => revalidateSpan(datastoreDir, sequence),
    readVerificationFields: (sequence) => readVerificationFields(datastoreDir, sequence),
    writePrunedMarker: (sequence, marker) => writePrunedMarker(datastoreDir, sequence, marker),
    unlinkSnapshot: (sequence) => unlinkSnapshot(datastoreDir, sequence),
    writeJournal: (sequence) => writePruneJournal(datastoreDir, sequence),
    deleteJournal: (sequence) => deletePruneJournal(datastoreDir, sequence),
  };
}

/**
 * Removes the snapshots that the later ones make superfluous. Each is proven to be so once more right before. What is
 * interrupted is ended when the datastore is opened the next time. To be called in a thread.
 */
export async function runDatastorePrune(deps: DatastorePruneDeps): Promise<PruneRunResult> {
  const obstacle = findObstacle(deps);
  if (obstacle) return obstacle;
  const { candidates } = await deps.buildLivePlan();
  // Asked again because planning is asynchronous and others may have begun or a stop may have come
  // meanwhile.
  return findObstacle(deps) ?? pruneInTurn(deps, candidates);
}

function findObstacle({ isBusy, isStopped }: DatastorePruneDeps): PruneRunResult | undefined {
  // The stop is looked at first, so when both apply only skippedStopped is set.
  if (isStopped()) return { ...NOTHING_DONE, skippedStopped: true };
  return isBusy() ? { ...NOTHING_DONE, skippedBusy: true } : undefined;
}

async function pruneInTurn(
  deps: DatastorePruneDeps,
  candidates: readonly PruneCandidate[],
): Promise<PruneRunResult> {
  const { logger } = deps;
  const prunedSequences: number[] = [];
  const refusedAtExecution: PruneRefusal[] = [];
  let skippedBusy = false;
  let reclaimedBytes = 0;
  let errorCount = 0;
  for (const candidate of candidates) {
    const { sequence, reclaimBytes } = candidate;
    const progress = { nextSequence: sequence, prunedSoFar: prunedSequences.length };
    if (deps.isStopped()) {
      logger.info("Prune run stopping mid-pass (teardown began)", progress);
      break;
    }
    // An import or a deletion that has begun since then goes first. The next run takes up the rest.
    if (deps.isBusy()) {
      logger.info("Prune run stopping mid-pass (the vault is in use)", progress);
      skippedBusy = true;
      break;
    }
    const proof = await proveRedundant(deps, sequence);
    // Refusals are told from fields by this key alone. A field called reason in VerificationFields
    // would make each proof look like a refusal.
    if ("reason" in proof) {
      refusedAtExecution.push({ sequence, reason: proof.reason });
      continue;
    }
    try {
      await prune(deps, candidate, proof);
      // Reached only when all steps succeeded. If just the deletion of the journal fails, the
      // event counts as an error and its bytes aren't added, though the snapshot is gone.
      prunedSequences.push(sequence);
      reclaimedBytes += reclaimBytes;
      logger.info("Pruned snapshot", { sequence, reclaimBytes });
    } catch (error) {
      errorCount += 1;
      const details = { sequence, error: messageOf(error) };
      logger.warn("Prune failed mid-sequence; journal marker preserved for recovery", details);
    }
  }
  const outcome = { prunedSequences, reclaimedBytes, refusedAtExecution, errorCount };
  return { ...NOTHING_DONE, ran: true, skippedBusy, ...outcome };
}

async function proveRedundant(
  deps: DatastorePruneDeps,
  sequence: number,
): Promise<VerificationFields | { readonly reason: string }> {
  const { logger } = deps;
  const span = await deps.revalidateSpan(sequence);
  if (!span.ok) {
    const { reason, sequence: driftAt } = span;
    const details = { sequence, reason, driftAt };
    logger.warn("Prune refused at execution: surviving span re-validation failed", details);
    return { reason };
  }
  // Read before anything is written, so a refusal leaves neither journal nor marker behind.
  const fields = await deps.readVerificationFields(sequence);
  if (fields) return fields;
  logger.warn("Prune refused at execution: no verification marker to record", { sequence });
  return { reason: "no-verification-marker" };
}

// Each step must be safely on the disk before the next one: the recovery goes by what it finds.
async function prune(
  deps: DatastorePruneDeps,
  { sequence, reclaimBytes }: PruneCandidate,
  { snapshotHash, verifierVersion }: VerificationFields,
): Promise<void> {
  // The journal comes first so that an interruption at any later step can be found. With the
  // journal alone the recovery abandons the removal; with the marker as well it completes it.
  await deps.writeJournal(sequence);
  // The hash goes into the metadata because it can't be computed from the snapshot any more once
  // that is unlinked.
  const marker = { prunedAt: deps.now(), snapshotHash, verifierVersion, reclaimedBytes: reclaimBytes };
  await deps.writePrunedMarker(sequence, marker);
  await deps.unlinkSnapshot(sequence);
  // Deleted last: without the journal, a snapshot that is marked but still there would not be
  // taken up by the recovery.
  await deps.deleteJournal(sequence);
}
