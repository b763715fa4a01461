/*
 * Decides whether a datastore can be taken back to a given event, once before the rewind waits for
 * its turn and once after. Both checks read the newest event and refuse a datastore without one.
 * The first also refuses datastores in which blocks share a source UID, and hands back the tip it
 * saw. The second takes that tip and judges the target anew if the tip has moved since. Refusals
 * are thrown as errors, and success gives the tip to work from.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { findUnpackagedRun } from "../../../features/import-v2/packages/owed-package.ts";
import { highestEventSequence } from "../../../features/import-v2/pipeline/next-event-sequence.ts";
import { RewindError, RewindUnsupportedError } from "./rewind-errors.ts";

export type TargetVerdict =
  | { readonly kind: "ok" }
  | { readonly kind: "no-op" }
  | { readonly kind: "invalid"; readonly reason: string };

export interface RewindTarget {
  readonly datastoreGuid: string;
  readonly targetSequence: number;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind");

/**
 * One shared UID is enough to refuse and to name in the error, hence the limit.
 */
const SELECT_SHARED_UID = `
  SELECT source_uid FROM block WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?)
  GROUP BY source_uid HAVING COUNT(*) > 1 LIMIT 1`;

/**
 * Compares numbers alone and reads no database. With tip 7, target 5 is ok, 7 is a no-op, and 0
 * and 8 are invalid.
 */
export function validateRewindTarget(target: number, tip: number): TargetVerdict {
  // Must come first: NaN fails each comparison below and would otherwise come out as ok.
  if (!Number.isInteger(target)) {
    return { kind: "invalid", reason: `targetSequence ${target} must be an integer` };
  }
  if (target < 1) return { kind: "invalid", reason: `targetSequence ${target} is invalid (must be >= 1)` };
  if (target > tip) return { kind: "invalid", reason: `targetSequence ${target} exceeds tip ${tip}` };
  return { kind: target === tip ? "no-op" : "ok" };
}

/** The newest event is a state to go back to as well when an interrupted import has changed the blocks since. */
function judgeTarget(
  { db }: WorkerDbClient,
  { datastoreGuid, targetSequence }: RewindTarget,
  tip: number,
): TargetVerdict {
  const verdict = validateRewindTarget(targetSequence, tip);
  // Just the no-op is open to a second opinion; ok and invalid stand as they are.
  if (verdict.kind !== "no-op") return verdict;
  const datastore = db.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", datastoreGuid);
  // With target and tip both 7, an unpackaged run turns the no-op into ok, so the rewind can undo
  // what that run left. If the datastore has no row, the no-op stays.
  return datastore && findUnpackagedRun(db, datastore.id) ? { kind: "ok" } : verdict;
}

/** Refuses what can't be done before anybody has to wait for it. Tells the datastore's newest event. */
export function checkRewindTarget(vault: WorkerDbClient, target: RewindTarget): number {
  const { datastoreGuid, targetSequence } = target;
  const tip = highestEventSequence(vault, datastoreGuid);
  // A tip of 0 means that there is no event to start from, and is told apart here so that the
  // error doesn't merely say that the target exceeds the tip.
  if (tip === 0) {
    throw new RewindError(
      `No reconstructable tip for datastore '${datastoreGuid}': no event with an on-disk package.`,
    );
  }
  const verdict = judgeTarget(vault, target, tip);
  if (verdict.kind === "no-op") {
    throw new RewindError(`Rewind no-op: targetSequence ${targetSequence} equals the current tip ${tip}.`);
  }
  if (verdict.kind === "invalid") {
    throw new RewindError(`Cannot rewind datastore '${datastoreGuid}': ${verdict.reason}.`);
  }
  // Comes after the target's checks, so a wrong target is reported first.
  const shared = vault.db.get<{ source_uid: string }>(SELECT_SHARED_UID, datastoreGuid);
  if (shared) throw new RewindUnsupportedError(shared.source_uid);
  return tip;
}

/** While the rewind waited for its turn, others may have changed the datastore. Tells its newest event now. */
export function recheckRewindTarget(vault: WorkerDbClient, target: RewindTarget, tipBefore: number): number {
  const { datastoreGuid, targetSequence } = target;
  const tip = highestEventSequence(vault, datastoreGuid);
  if (tip === 0) {
    throw new RewindError(
      `No reconstructable tip for datastore '${datastoreGuid}' after gate acquire ` +
        `(was ${tipBefore} pre-gate; an interleaved reconcile may have changed it).`,
    );
  }
  // With the same tip, the earlier verdict is taken over without judging again.
  if (tip === tipBefore) return tip;
  log.warn("Rewind tip changed between pre-gate probe and post-gate re-read", {
    datastoreGuid,
    preGateTip: tipBefore,
    postGateTip: tip,
    targetSequence,
  });
  // For target 5 and a former tip of 7: a tip of 9 now is ok and returned, 5 is refused as a no-op
  // unless an unpackaged run is found, and 4 is refused because the target exceeds it.
  const verdict = judgeTarget(vault, target, tip);
  if (verdict.kind === "ok") return tip;
  const detail = verdict.kind === "no-op" ? "target now equals the tip (no-op)" : verdict.reason;
  throw new RewindError(
    `Rewind target ${targetSequence} no longer valid after the tip changed ` +
      `(pre-gate ${tipBefore} → post-gate ${tip}): ${detail}. Re-issue the rewind against the current tip.`,
  );
}
