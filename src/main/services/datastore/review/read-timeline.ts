import { type EntryChanges, readEntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import { findReconstructableTip } from "../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import type { HistoryRow } from "../../../features/import-v2/packages/history/history-row.ts";
import { queryDatastoreHistory } from "../../../features/import-v2/packages/history/query-datastore-history.ts";
import { findUnpackagedRun } from "../../../features/import-v2/packages/owed-package.ts";
import { listRewinds, type StoredRewind } from "../retention/prune-link-inputs.ts";
import { isUndoneBy, traceReturns } from "../rewind/trace-returns.ts";
import { findEventTime } from "./find-event-time.ts";
import type { Timeline, TimelineEvent } from "./review-records.ts";

export interface TimelineTask {
  readonly vaultDbPath: string;
  readonly datastoreGuid: string;
  readonly limit: number;
  readonly cursor?: string | undefined;
  /** The import that changes the datastore now, if any. */
  readonly activeImportId?: string | undefined;
}

/** The event whose package a rebuilt vault has the datastore from. */
const SELECT_ORIGIN = `
  SELECT json_extract(metadata, '$.rebuiltFrom') AS sequence FROM event_import
  WHERE event_id = ? AND no_package AND json_valid(metadata)`;

/** One page of what happened to a datastore, the newest first. */
export function readTimeline(task: TimelineTask): Timeline {
  const { vaultDbPath, datastoreGuid: guid, limit, cursor } = task;
  return readDatabase(vaultDbPath, (database) => {
    const vault = new QueryConnection(database);
    const { rows, nextCursor = null } = queryDatastoreHistory(vault, guid, limit, cursor);
    const rewinds = listRewinds(vault, guid);
    const tip = findReconstructableTip(vault, guid) ?? 0;
    const hasInterruptedChanges = tip > 0 && wasInterrupted(vault, task);
    const standingOf = judgeStandings(rewinds, tip, hasInterruptedChanges);
    const events = rows.map((row): TimelineEvent => {
      const sequence = row.hasPackage ? row.eventSequence : null;
      const state = sequence ?? findOrigin(vault, row.eventId, tip);
      const target = rewinds.find(({ eventSequence }) => eventSequence === sequence)?.targetSequence;
      const { addedBlocks, changedBlocks, deletedBlocks, reparsedBlocks } = row;
      return {
        eventId: row.eventId,
        guid: row.eventGuid,
        type: row.eventType,
        ctime: row.ctime,
        sequence,
        addedBlocks,
        changedBlocks,
        deletedBlocks,
        reparsedBlocks,
        entries: findEntryChanges(vault, row),
        state,
        standing: state === null ? "past" : standingOf(state),
        rewoundTo:
          target === undefined ? null : { sequence: target, ctime: findEventTime(vault, guid, target) },
      };
    });
    return { events, nextCursor, hasInterruptedChanges };
  });
}

function findEntryChanges(vault: QueryConnection, { eventId, eventType }: HistoryRow): EntryChanges | null {
  const sql = `SELECT metadata FROM event_${eventType} WHERE event_id = ?`;
  return readEntryChanges(vault.get<{ metadata: string | null }>(sql, eventId)?.metadata) ?? null;
}

/** Whether an update that was cut off has left changes of which no event tells yet. */
function wasInterrupted(vault: QueryConnection, { datastoreGuid, activeImportId }: TimelineTask): boolean {
  const sql = "SELECT _id AS id FROM datastore WHERE guid = ?";
  const datastore = vault.get<{ id: number }>(sql, datastoreGuid);
  const run = datastore && findUnpackagedRun(vault, datastore.id);
  return run !== undefined && run.importId !== activeImportId;
}

/** Only a later package tells how to get back to it. */
function findOrigin(vault: QueryConnection, eventId: number, tip: number): number | null {
  const { sequence = null } = vault.get<{ sequence: number | null }>(SELECT_ORIGIN, eventId) ?? {};
  return sequence !== null && sequence < tip ? sequence : null;
}

/** After an interrupted update, the present state is that of no event. */
export function judgeStandings(
  rewinds: readonly StoredRewind[],
  tip: number,
  hasInterruptedChanges = false,
): (sequence: number) => TimelineEvent["standing"] {
  const returns = traceReturns(rewinds, tip);
  const current = new Set(hasInterruptedChanges ? [] : [tip]);
  for (const { eventSequence, targetSequence } of returns) {
    if (current.has(eventSequence)) current.add(targetSequence);
  }
  return (sequence) => {
    if (current.has(sequence)) return sequence === tip ? "current" : "same";
    return returns.some(isUndoneBy(sequence)) ? "undone" : "past";
  };
}
