/*
 * Looks in the event store for a running operation on the datastore that is about to be deleted.
 * The vault's running mutations are compared by guid and by id, and the first match becomes the
 * conflict. Any failure on the way is logged and ends in an answer that lets the deletion proceed.
 */
import { parseRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  EVENT_STORE_DATABASE,
  findRunningDatastoreMutations,
} from "../maintenance/running-datastore-mutations.ts";

export interface DeleteOperationConflict {
  readonly operationType: string;
  readonly correlation: string;
  readonly summary: string | null;
  readonly startedAt: number;
}

export interface ConflictCheck {
  readonly conflict: DeleteOperationConflict | null;
  /**
   * Tells the two meanings of a null conflict apart: with true nothing was found, with false
   * nobody could look.
   */
  readonly guardEvaluated: boolean;
}

interface Target {
  readonly vaultId: string;
  readonly datastoreId: number;
  readonly datastoreGuid?: string | undefined;
}

/**
 * Finds what is changing a datastore now. An event store that can't be read never keeps the user from deleting: what
 * this process does to the datastore is guarded otherwise as well.
 */
export function findDeleteOperationConflict(
  { vaultId, datastoreId, datastoreGuid }: Target,
  dbInfra: DatabaseInfrastructure | undefined,
  logger: NamedLogger,
): ConflictCheck {
  const proceedUnchecked = (reason: string, error: unknown): ConflictCheck => {
    logger.error(
      `[DatastoreSubsystem] Cross-op delete guard could not evaluate (${reason}) — proceeding fail-open; in-memory delete guard remains the floor`,
      { vaultId, datastoreId, error: messageOf(error) },
    );
    return { conflict: null, guardEvaluated: false };
  };
  // Tried on its own so that the log can tell a store that won't open from a query that fails.
  // Without `dbInfra` the optional chaining passes here, and the check in the next block reports
  // it.
  try {
    dbInfra?.connectionManager.getConnection(EVENT_STORE_DATABASE);
  } catch (error) {
    return proceedUnchecked("eventstore connection unavailable", error);
  }
  try {
    if (!dbInfra) throw new Error("Database infrastructure not initialized");
    const running = findRunningDatastoreMutations(dbInfra.connectionManager, vaultId);
    // An unknown guid must not be compared: undefined would equal the missing `datastoreGuid` of
    // an unrelated operation and block the deletion. The id alone decides then.
    const operation = running.find(({ correlation, data }) => {
      const subject = parseRecord(data);
      // A first import doesn't name its datastore, which takes its GUID from the import.
      const isSameGuid =
        datastoreGuid !== undefined && [subject?.datastoreGuid, correlation].includes(datastoreGuid);
      return isSameGuid || subject?.datastoreId === datastoreId;
    });
    if (!operation) return { conflict: null, guardEvaluated: true };
    const { type: operationType, correlation, summary, started_at: startedAt } = operation;
    return {
      conflict: { operationType, correlation, summary, startedAt: startedAt ?? 0 },
      guardEvaluated: true,
    };
  } catch (error) {
    return proceedUnchecked("eventstore query failed", error);
  }
}
