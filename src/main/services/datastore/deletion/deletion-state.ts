import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv as notesIn } from "../datastore-metadata-kv.ts";

const DELETION_STEPS = ["detach", "vectors", "blocks", "graph", "metadata"] as const;
export type DeletionStep = (typeof DELETION_STEPS)[number];

export interface BlockCounts {
  readonly blockCount: number;
  readonly rootBlockCount: number;
  /** Unknown where an earlier version has begun the deletion. */
  readonly entryCount?: number;
}

/** How far the deletion of a datastore has come. It is kept with the datastore, for the case of an interruption. */
export interface DeletionStateLedger {
  /** Milliseconds since the Unix epoch, as are the times of the steps. */
  readonly startedAt: number;
  readonly triggeredBy: string;
  readonly steps: Readonly<Partial<Record<DeletionStep, number>>>;
  /** What the datastore held before the first block went. */
  readonly counts?: BlockCounts;
}

export interface InterruptedDelete {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
}

export interface InterruptedDeletes {
  /** Every datastore whose deletion has begun. */
  readonly examined: readonly InterruptedDelete[];
  readonly resumable: readonly InterruptedDelete[];
  /** Those that were tried in vain so often that only the user can have them tried again. */
  readonly capped: readonly InterruptedDelete[];
}

const LEDGER = "deletion_state";
const RETRY_COUNT = "deletion_retry_count";
const MAX_AUTO_RESUMES = 5;

/** Reads whatever is stored. Without a ledger no step counts as done, which is always safe. */
export function parseDeletionStateLedger(stored: unknown): DeletionStateLedger | undefined {
  const ledger = typeof stored === "string" ? parseRecord(stored) : undefined;
  if (!ledger) return undefined;
  const times = isRecord(ledger.steps) ? ledger.steps : {};
  const done = DELETION_STEPS.filter((step) => Number.isFinite(times[step]));
  return {
    startedAt: Number.isFinite(ledger.startedAt) ? (ledger.startedAt as number) : 0,
    triggeredBy: typeof ledger.triggeredBy === "string" ? ledger.triggeredBy : "unknown",
    steps: Object.fromEntries(done.map((step) => [step, times[step]])),
    ...(hasCounts(ledger.counts) && { counts: ledger.counts }),
  };
}

export function readDeletionState(
  vault: QueryConnection,
  datastoreId: number,
): DeletionStateLedger | undefined {
  return parseDeletionStateLedger(notesIn(vault).read(datastoreId, LEDGER));
}

/** From then on the datastore is hidden, and an interrupted deletion is taken up again. False where it was before. */
export function markDatastoreDeleting(
  vault: QueryConnection,
  datastoreId: number,
  triggeredBy: string,
  now: number,
  counts?: BlockCounts,
): boolean {
  const { changes } = vault.run(
    "UPDATE datastore SET status = 'deleting' WHERE _id = ? AND status <> 'deleting'",
    datastoreId,
  );
  const isRepeated = changes === 0;
  // What the earlier attempt has deleted counts as well.
  const earlier = isRepeated ? readDeletionState(vault, datastoreId)?.counts : undefined;
  writeLedger(vault, datastoreId, { startedAt: now, triggeredBy, steps: {}, counts: earlier ?? counts });
  if (isRepeated) writeDeletionRetryCount(vault, datastoreId, 0);
  return !isRepeated;
}

/**
 * Shows a datastore again whose deletion was refused, as it was before. One that has lost anything by then stays as it
 * is. Answers whether it is back.
 */
export function unmarkDatastoreDeleting(
  vault: QueryConnection,
  datastoreId: number,
  status: string,
): boolean {
  const ledger = readDeletionState(vault, datastoreId);
  if (!ledger || Object.keys(ledger.steps).length > 0) return false;
  notesIn(vault).remove(datastoreId, LEDGER);
  const sql = "UPDATE datastore SET status = ? WHERE _id = ? AND status = 'deleting'";
  return vault.run(sql, status, datastoreId).changes > 0;
}

export function markDeletionStepComplete(
  vault: QueryConnection,
  datastoreId: number,
  step: DeletionStep,
  now: number,
): void {
  const ledger = readDeletionState(vault, datastoreId) ?? {
    startedAt: now,
    triggeredBy: "unknown",
    steps: {},
  };
  writeLedger(vault, datastoreId, { ...ledger, steps: { ...ledger.steps, [step]: now } });
}

/** How often the deletion was taken up again. */
export function readDeletionRetryCount(vault: QueryConnection, datastoreId: number): number {
  const count = Number(notesIn(vault).read(datastoreId, RETRY_COUNT) ?? 0);
  return Number.isInteger(count) && count > 0 ? count : 0;
}

export function writeDeletionRetryCount(vault: QueryConnection, datastoreId: number, count: number): void {
  notesIn(vault).write(datastoreId, RETRY_COUNT, String(count));
}

export function scanForInterruptedDeletes(
  vault: QueryConnection,
  readRetryCount = readDeletionRetryCount,
): InterruptedDeletes {
  const examined = vault.all<InterruptedDelete>(
    "SELECT _id, guid, name FROM datastore WHERE status = 'deleting' ORDER BY _id",
  );
  const resumable = examined.filter(({ _id }) => readRetryCount(vault, _id) < MAX_AUTO_RESUMES);
  return { examined, resumable, capped: examined.filter((datastore) => !resumable.includes(datastore)) };
}

function writeLedger(vault: QueryConnection, datastoreId: number, ledger: DeletionStateLedger): void {
  notesIn(vault).write(datastoreId, LEDGER, JSON.stringify(ledger));
}

function hasCounts(value: unknown): value is BlockCounts {
  return isRecord(value) && Number.isInteger(value.blockCount) && Number.isInteger(value.rootBlockCount);
}
