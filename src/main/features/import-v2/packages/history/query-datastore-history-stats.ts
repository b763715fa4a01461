import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";

export interface ChangedBlocks {
  readonly addedBlocks: number;
  readonly changedBlocks: number;
  readonly deletedBlocks: number;
}

/** How a datastore has grown with each import and update, the oldest first. */
export interface HistoryStats {
  readonly series: (ChangedBlocks & { readonly eventSequence: number | null })[];
  readonly latest: {
    readonly totalBlocks: number;
    readonly rootBlocks: number;
    readonly wordCount: number;
    readonly characterCount: number;
  };
  readonly cumulative: ChangedBlocks;
}

interface StoredCounts extends ChangedBlocks {
  readonly addedRootBlocks: number;
  readonly deletedRootBlocks: number;
  readonly wordCount: number;
  readonly characterCount: number;
  readonly path: string | null;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.history");

const count = (column: string) => `coalesce(${column}, 0)`;
const ADDITIONS = `event_id, event_package_path AS path, ${count("added_blocks")} AS addedBlocks,
  ${count("added_root_blocks")} AS addedRootBlocks, ${count("word_count")} AS wordCount,
  ${count("character_count")} AS characterCount`;
const SELECT_COUNTS = `
  SELECT ${ADDITIONS}, 0 AS changedBlocks, 0 AS deletedBlocks, 0 AS deletedRootBlocks
  FROM event_import WHERE datastore_guid = ?
  UNION ALL
  SELECT ${ADDITIONS}, ${count("changed_blocks")}, ${count("deleted_blocks")}, ${count("deleted_root_blocks")}
  FROM event_update WHERE datastore_guid = ?
  ORDER BY event_id`;

/** Never fails: what can't be read is told as nothing. */
export function queryDatastoreHistoryStats(vaultDb: QueryConnection, datastoreGuid: string): HistoryStats {
  let events: readonly StoredCounts[] = [];
  try {
    events = vaultDb.all<StoredCounts>(SELECT_COUNTS, datastoreGuid, datastoreGuid);
  } catch (error) {
    const details = { datastoreGuid, error: messageOf(error) };
    log.error("[queryDatastoreHistoryStats] SQL error", details);
  }
  const sum = (read: (event: StoredCounts) => number) =>
    events.reduce((total, event) => total + read(event), 0);
  const newest = events.at(-1);
  return {
    series: events.map(({ addedBlocks, changedBlocks, deletedBlocks, path }) => ({
      eventSequence: sequenceOf(path),
      addedBlocks,
      changedBlocks,
      deletedBlocks,
    })),
    latest: {
      totalBlocks: sum((event) => event.addedBlocks - event.deletedBlocks),
      rootBlocks: sum((event) => event.addedRootBlocks - event.deletedRootBlocks),
      wordCount: newest?.wordCount ?? 0,
      characterCount: newest?.characterCount ?? 0,
    },
    cumulative: {
      addedBlocks: sum((event) => event.addedBlocks),
      changedBlocks: sum((event) => event.changedBlocks),
      deletedBlocks: sum((event) => event.deletedBlocks),
    },
  };
}

function sequenceOf(packagePath: string | null): number | null {
  const number = /\/events\/(\d+)\//.exec(packagePath ?? "")?.[1];
  return number === undefined ? null : Number(number);
}
