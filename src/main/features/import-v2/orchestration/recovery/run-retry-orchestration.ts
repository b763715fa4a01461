/*
 * Decides whether the interrupted import of a datastore may be repeated, and clears the way for
 * it. The cheap checks of existence, status and attempts come first; then the caller's recover
 * step runs, and the datastore is looked up and judged again with its blocks. After that the
 * staging folder is removed and the attempt is written down, last of all, so that an earlier
 * refusal leaves the count as it was. Failures from the recover step onwards come back as a reason
 * with a message and are logged, not thrown.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { ImportTrigger } from "../../../../../../shared/imports/import-events.ts";
import type { RetryRefusal } from "../../../../../../shared/imports/retry-interrupted.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import type { ImportVault } from "../import-vaults.ts";
import { RECOVERY_RETRY_CAP, RecoveryMetadataKey, readRecoveryRetryCounts } from "./recovery-metadata.ts";

export interface InterruptedDatastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string | null;
  readonly status: string;
  readonly sourceUri: string | null;
  readonly sourceDomain: string;
}

/**
 * On success the count already includes the attempt that is being prepared: a datastore never
 * retried before gives 1.
 */
export type RetryPreparation =
  | { readonly ok: true; readonly datastore: InterruptedDatastore; readonly retryCount: number }
  | { readonly ok: false; readonly reason: RetryRefusal; readonly message?: string };

export interface RetryOrchestration {
  readonly vault: ImportVault;
  readonly datastoreGuid: string;
  /**
   * Only "user" is exempt from the cap on attempts; any other trigger is held to it.
   */
  readonly triggeredBy: ImportTrigger;
  readonly logger: NamedLogger;
  /** Completes what the interrupted import had all but done. */
  readonly recover: () => Promise<void>;
}

const REMOVAL_RETRIES = 5;

/**
 * Makes a datastore ready for its first import to be repeated. An attempt counts only when nothing else stood in its way.
 * Blocks that the interrupted import has left go when the new one has its turn to write to the vault.
 */
export async function runRetryOrchestration(retry: RetryOrchestration): Promise<RetryPreparation> {
  const { vault, datastoreGuid, triggeredBy, logger, recover } = retry;
  // The event name serves as both log message and metric, and each entry carries the guid.
  const log = (event: string, details: object = {}) =>
    logger.warn(`recovery.retry.${event}`, { metric: `recovery.retry.${event}`, datastoreGuid, ...details });

  let datastore = findDatastore(retry);
  if (!datastore) return { ok: false, reason: "not_found" };
  if (!isInterrupted(datastore)) return { ok: false, reason: "not_interrupted" };
  // A datastore without a recorded count has had no retries, hence 0. The number read here is also
  // the base for the one written at the end.
  const retryCount = readRecoveryRetryCounts(vault.connect(), [datastore.id]).get(datastore.id) ?? 0;
  // The count holds attempts already made, so reaching the cap is enough to refuse.
  if (triggeredBy !== "user" && retryCount >= RECOVERY_RETRY_CAP) {
    return { ok: false, reason: "retry_exhausted" };
  }

  try {
    await recover();
    // The recover step may have changed the row. Judged by the copy read before, an import that
    // has just been completed would be repeated.
    datastore = findDatastore(retry);
    if (!datastore) return { ok: false, reason: "not_found" };
    if (!isInterrupted(datastore)) {
      return { ok: false, reason: "not_interrupted", message: "The import had already brought everything." };
    }
    // Blocks mean different things by status. A failed datastore with 1 block is refused, because
    // its content may be committed; a pending one with 2 blocks goes on, and they are only logged
    // as orphans.
    const blockCount = await countBlocks(vault, datastore.id);
    if (blockCount > 0 && datastore.status === "failed") {
      log("invariant_violation", { blockCount, status: datastore.status });
      return { ok: false, reason: "has_committed_blocks" };
    }
    if (blockCount > 0) log("orphan_sweep", { blockCount });
  } catch (error) {
    // When recovering or counting fails, nobody knows whether there is content, so the answer is
    // the same as if there were some. The message holds the real cause.
    log("invariant_check_failed", { error: messageOf(error) });
    return { ok: false, reason: "has_committed_blocks", message: messageOf(error) };
  }

  try {
    const stagingFolder = join(vault.path, ".import-staging", datastoreGuid);
    // With force, a folder that does not exist is no error, so an import that never staged
    // anything passes. The retries help where a file is still held open for a moment.
    await rm(stagingFolder, { recursive: true, force: true, maxRetries: REMOVAL_RETRIES });
  } catch (error) {
    log("staging_cleanup_failed", { error: messageOf(error) });
    return { ok: false, reason: "staging_cleanup_failed", message: messageOf(error) };
  }

  try {
    // Without a written count the cap could not hold, so a failure here refuses the retry, even
    // though the staging folder is gone by now.
    await countAttempt(vault, datastore.id, retryCount + 1);
  } catch (error) {
    log("counter_write_failed", { error: messageOf(error) });
    return { ok: false, reason: "counter_write_failed", message: messageOf(error) };
  }
  return { ok: true, datastore, retryCount: retryCount + 1 };
}

/**
 * "failed" is let through here whatever the datastore contains; whether its blocks forbid a retry
 * is decided later, once they are counted.
 */
function isInterrupted({ status }: InterruptedDatastore): boolean {
  return status === "pending" || status === "failed";
}

function findDatastore({
  vault,
  datastoreGuid,
  logger,
}: RetryOrchestration): InterruptedDatastore | undefined {
  // A query that fails looks to the caller like a datastore that does not exist, and ends in
  // "not_found" too. Only the log tells the two apart: debug for no row, warn for an error.
  try {
    const datastore = vault.connect().get<InterruptedDatastore>(
      `SELECT _id AS id, guid, name, description, status, source_uri AS sourceUri, source_domain AS sourceDomain
       FROM datastore WHERE guid = ?`,
      datastoreGuid,
    );
    if (!datastore) logger.debug("retry-orchestration: datastore not found", { datastoreGuid });
    return datastore;
  } catch (error) {
    logger.warn("retry-orchestration: lookup failed", { datastoreGuid, error: messageOf(error) });
    return undefined;
  }
}

async function countBlocks(vault: ImportVault, datastoreId: number): Promise<number> {
  // COUNT gives a row even when no block matches, so a datastore without blocks comes out as 0.
  const sql = "SELECT COUNT(*) AS count FROM block WHERE datastore = ?";
  const [row] = await readInThread<{ count: number }>(vault.connect(), sql, datastoreId);
  return row?.count ?? 0;
}

function countAttempt(vault: ImportVault, datastoreId: number, retryCount: number): Promise<void> {
  // The new count is handed in, not raised here, so it rests on what the caller read at the start.
  // Both values are stored as text, the time in milliseconds since the epoch.
  return writeWithoutStalling(vault.connect, (connection) => {
    const metadata = createQueryBuilderDatastoreMetadataKv(connection);
    metadata.write(datastoreId, RecoveryMetadataKey.RETRY_COUNT, String(retryCount));
    metadata.write(datastoreId, RecoveryMetadataKey.LAST_RETRY_AT, String(Date.now()));
  });
}
