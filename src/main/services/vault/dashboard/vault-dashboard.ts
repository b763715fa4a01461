/*
 * Answers the dashboard's questions about a vault: totals, blocks per datasource and datastore,
 * activity per day, and the feed of events. Each public method connects to the vault, queries it
 * and shapes the rows, all inside one wrapper that logs a failure and gives an empty answer
 * instead. The three that need block counts share a running count per vault, since counting blocks
 * can take long. Days are calendar days by local time, in SQL as in JavaScript, and the date text
 * joins the two.
 */
import { NO_ENTRY_CHANGES } from "../../../../../shared/imports/entry-changes.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import type {
  ActivityFeed,
  ActivityFeedRequest,
  ActivityTrend,
  ActivityTrendPoint,
  DatasourceBreakdown,
  DatastoreBreakdown,
  VaultDashboardStats,
} from "./dashboard-records.ts";

/**
 * Serves the sliding window of 24 hours only. Calendar days go through localMidnight.
 */
const MS_PER_DAY = 86_400_000;
/** So many are counted before a thread has started, even when they have to be read from the disk first. */
const FEW_BLOCKS = 50_000;

const NO_STATS: VaultDashboardStats = {
  totalBlocks: 0,
  totalDatastores: 0,
  totalDatasources: 0,
  recentActivity: 0,
  blocksAddedToday: 0,
  blocksChangedToday: 0,
};
/**
 * Stands in for a day on which no event was found.
 */
const NO_ACTIVITY = { added: 0, updated: 0, deleted: 0 };

type BlockCount = { readonly datastore: number; readonly count: number };
type TrendRow = Pick<ActivityTrendPoint, "date" | "added" | "updated" | "deleted">;
type EntriesOfDay = ActivityTrendPoint["entries"] & Pick<ActivityTrendPoint, "date">;
type ActiveDatastore = Omit<DatastoreBreakdown["items"][number], "blockCount" | "lastModified"> & {
  readonly lastModified: number | null;
};

/**
 * The placeholders are, in this order, the time 24 hours ago and twice the last midnight.
 */
const COUNTERS = `SELECT
  (SELECT count(*) FROM datastore) AS totalDatastores,
  (SELECT count(*) FROM datasource) AS totalDatasources,
  (SELECT count(*) FROM event WHERE ctime >= ?) AS recentActivity,
  (SELECT coalesce(sum(added_blocks), 0) FROM event JOIN event_import ON event_id = _id
    WHERE ctime >= ?) AS blocksAddedToday,
  (SELECT coalesce(sum(changed_blocks), 0) FROM event JOIN event_update ON event_id = _id
    WHERE ctime >= ?) AS blocksChangedToday`;

const ACTIVE_DATASTORES = `
  SELECT _id AS datastoreId, guid AS datastoreGuid, name AS datastoreName, status AS datastoreStatus,
    (SELECT max(mtime) FROM block WHERE block.datastore = datastore._id) AS lastModified
  FROM datastore WHERE status = 'active' ORDER BY _id`;

/** There can't be more blocks than that. */
const ID_RANGE = `
  SELECT coalesce((SELECT max(_id) FROM block) - (SELECT min(_id) FROM block) + 1, 0) AS length`;
/**
 * A datastore without blocks gets no row here, so whoever looks one up has to take a missing count
 * as 0.
 */
const BLOCKS_PER_DATASTORE = "SELECT datastore, count(*) AS count FROM block GROUP BY datastore";

/**
 * ctime is in milliseconds and 'unixepoch' expects seconds, hence the division. The date has to
 * read exactly as toLocalDate writes it, or the day's numbers aren't found. There is no upper
 * bound: days after today are read and then dropped.
 */
const BLOCKS_PER_DAY = `
  SELECT strftime('%Y-%m-%d', event.ctime / 1000, 'unixepoch', 'localtime') AS date,
    coalesce(sum(event_import.added_blocks), 0) + coalesce(sum(event_update.added_blocks), 0) AS added,
    coalesce(sum(event_update.changed_blocks), 0) AS updated,
    coalesce(sum(event_update.deleted_blocks), 0) + coalesce(sum(event_delete.deleted_blocks), 0) AS deleted
  FROM event
  LEFT JOIN event_import ON event_import.event_id = event._id
  LEFT JOIN event_update ON event_update.event_id = event._id
  LEFT JOIN event_delete ON event_delete.event_id = event._id
  WHERE event.ctime >= ?
  GROUP BY date ORDER BY date`;

/** What the records of events tell. Some older ones don't know what they did to entries. */
const ENTRY_CHANGES = `
  WITH record AS (
    SELECT ctime, coalesce(added.metadata, updated.metadata, deleted.metadata, rewound.metadata) AS metadata,
      coalesce(added.added_blocks, updated.added_blocks + updated.changed_blocks + updated.deleted_blocks,
        deleted.deleted_blocks, rewound.added_blocks + rewound.changed_blocks + rewound.deleted_blocks) AS blocks
    FROM event
    LEFT JOIN event_import AS added ON added.event_id = event._id
    LEFT JOIN event_update AS updated ON updated.event_id = event._id
    LEFT JOIN event_delete AS deleted ON deleted.event_id = event._id
    LEFT JOIN event_rewind AS rewound ON rewound.event_id = event._id
    WHERE ctime >= ? AND ctime < ?
  ), noted AS (
    SELECT ctime, blocks, iif(json_valid(metadata), metadata -> 'entries', NULL) AS entries FROM record
  )`;
/**
 * Takes a start, which is included, and an end, which isn't. Metadata that is missing or no valid
 * JSON has null entries and is passed over.
 */
const ENTRIES_PER_DAY = `${ENTRY_CHANGES}
  SELECT strftime('%Y-%m-%d', ctime / 1000, 'unixepoch', 'localtime') AS date,
    sum(entries ->> 'added') AS added, sum(entries ->> 'changed') AS changed, sum(entries ->> 'removed') AS removed
  FROM noted WHERE entries IS NOT NULL GROUP BY date`;
/**
 * The newest event that touched blocks without noting entries. One that touched no blocks has
 * nothing to miss. Without a match, max still gives one row, holding null.
 */
const LAST_UNCOUNTED = `${ENTRY_CHANGES} SELECT max(ctime) AS time FROM noted WHERE entries IS NULL AND blocks > 0`;

/** Gives nothing for a vault that cannot be read, or not by who asks. */
export type ConnectToVault = (vaultId: string) => Promise<QueryConnection | undefined>;

/** What a vault holds and what happened in it. A vault that cannot be read counts as empty. */
export class VaultDashboard {
  readonly #connect: ConnectToVault;
  readonly #logger: NamedLogger;
  /**
   * Holds counts that are still running, by vault id. It isn't a cache: a finished count is
   * dropped, and the next request counts anew.
   */
  readonly #pendingCounts = new Map<string, Promise<ReadonlyMap<number, number>>>();

  constructor(connect: ConnectToVault, logger: NamedLogger) {
    this.#connect = connect;
    this.#logger = logger;
  }

  getDashboardStats(vaultId: string): Promise<VaultDashboardStats> {
    return this.#answer("Failed to get dashboard stats", { vaultId }, NO_STATS, async () => {
      const watch = new StopWatch();
      const vault = await this.#connect(vaultId);
      const connMs = watch.lap();
      if (!vault) return NO_STATS;
      const now = Date.now();
      const today = localMidnight(now).getTime();
      type Counters = Omit<VaultDashboardStats, "totalBlocks">;
      const counters = vault.get<Counters>(COUNTERS, now - MS_PER_DAY, today, today);
      const blockCounts = await this.#countBlocks(vaultId, vault);
      // Adds up every datastore that has blocks, whatever its status, unlike the breakdown by
      // datastore.
      const totalBlocks = [...blockCounts.values()].reduce((sum, count) => sum + count, 0);
      const queryMs = watch.lap();
      this.#logger.debug("getDashboardStats timing", { vaultId, connMs, queryMs, totalMs: watch.total() });
      // The zeros come first, so they remain should the query give no row.
      return { ...NO_STATS, ...counters, totalBlocks };
    });
  }

  getDatasourceBreakdown(vaultId: string): Promise<DatasourceBreakdown> {
    const nothing = { items: [], totalBlocks: 0 };
    return this.#answer("Failed to get datasource breakdown", { vaultId }, nothing, async () => {
      const vault = await this.#connect(vaultId);
      if (!vault) return nothing;
      const blockCounts = await this.#countBlocks(vaultId, vault);
      const datastores = vault.all<{ id: number; datasource: number }>(
        "SELECT _id AS id, datasource FROM datastore",
      );
      // Blocks know their datastore and not their datasource, so the counts of a datasource's
      // datastores are added up. A datasource without any shows 0.
      const items = vault
        .all<{ id: number; name: string }>("SELECT _id AS id, name FROM datasource ORDER BY _id")
        .map(({ id, name }) => ({
          datasourceId: id,
          datasourceName: name,
          datasourceType: "import" as const,
          blockCount: datastores
            .filter(({ datasource }) => datasource === id)
            .reduce((sum, datastore) => sum + (blockCounts.get(datastore.id) ?? 0), 0),
          datastoreName: null,
        }));
      return toBreakdown(items);
    });
  }

  getDatastoreBreakdown(vaultId: string): Promise<DatastoreBreakdown> {
    const nothing = { items: [], totalBlocks: 0 };
    return this.#answer("Failed to get datastore breakdown", { vaultId }, nothing, async () => {
      const vault = await this.#connect(vaultId);
      if (!vault) return nothing;
      const blockCounts = await this.#countBlocks(vaultId, vault);
      // Only active datastores are listed. One without blocks has a null lastModified and gets the
      // current time.
      const items = vault
        .all<ActiveDatastore>(ACTIVE_DATASTORES)
        .map((datastore) => ({
          ...datastore,
          blockCount: blockCounts.get(datastore.datastoreId) ?? 0,
          lastModified: datastore.lastModified || Date.now(),
        }));
      return toBreakdown(items);
    });
  }

  /** Covers this many days, of which today is the last. */
  getActivityTrend(vaultId: string, days = 7): Promise<ActivityTrend> {
    const nothing = { items: [], totalAdded: 0, totalUpdated: 0, totalDeleted: 0, entriesCountedSince: null };
    return this.#answer("Failed to get activity trend", { vaultId, days }, nothing, async () => {
      const vault = await this.#connect(vaultId);
      if (!vault) return nothing;
      const now = Date.now();
      // Three days give the offsets -2, -1 and 0, so the list runs from the oldest day to today.
      const midnights = Array.from({ length: days }, (_, index) => localMidnight(now, index + 1 - days));
      // With 0 days there is no midnight, and the queries still need a start.
      const firstMidnight = midnights[0]?.getTime() ?? now;
      const nextMidnight = localMidnight(now, 1).getTime();
      const rows = vault.all<TrendRow>(BLOCKS_PER_DAY, firstMidnight);
      const activity = new Map(rows.map((row) => [row.date, row]));
      const entries = new Map(
        vault
          .all<EntriesOfDay>(ENTRIES_PER_DAY, firstMidnight, nextMidnight)
          .map(({ date, ...changes }) => [date, changes]),
      );
      // Goes by the midnights and not by the rows. Days without events thus appear with zeros, and
      // rows of later days find no place.
      const items = midnights.map((midnight) => {
        const date = toLocalDate(midnight);
        return {
          ...NO_ACTIVITY,
          ...activity.get(date),
          date,
          timestamp: midnight.getTime(),
          entries: entries.get(date) ?? NO_ENTRY_CHANGES,
        };
      });
      return {
        items,
        totalAdded: sumOf(items, "added"),
        totalUpdated: sumOf(items, "updated"),
        totalDeleted: sumOf(items, "deleted"),
        entriesCountedSince: vault.get<{ time: number | null }>(LAST_UNCOUNTED, firstMidnight, nextMidnight)!
          .time,
      };
    });
  }

  getActivityFeed(vaultId: string, { filters, pagination }: ActivityFeedRequest): Promise<ActivityFeed> {
    const nothing = { events: [], totalCount: 0, hasMore: false };
    return this.#answer("Failed to get activity feed", { vaultId }, nothing, async () => {
      // Loaded when a feed is first asked for. It happens before the watch starts, so the timings
      // leave it out, and a failed load ends in the empty answer as well.
      const { countMatchingEvents, readFeedPage, toFeedEvent } = await import("./activity-feed-query.ts");
      const watch = new StopWatch();
      const vault = await this.#connect(vaultId);
      const connMs = watch.lap();
      if (!vault) return nothing;
      // Caught by the wrapper: the caller gets the empty feed, and the log gets the reason.
      if (!pagination) throw new Error("The request names no page");
      const { totalCount } = vault.get(countMatchingEvents(filters).compile(vault.compose))!;
      const rows = vault.all(readFeedPage(filters, pagination).compile(vault.compose));
      const queryMs = watch.lap();
      const events = rows.map(toFeedEvent);
      const transformMs = watch.lap();
      this.#logger.debug("getActivityFeed timing", {
        vaultId,
        connMs,
        queryMs,
        transformMs,
        totalMs: watch.total(),
        eventCount: events.length,
      });
      // With offset 20, 5 events and a total of 25, nothing more follows. With offset 0 and 10
      // events, more does.
      return { events, totalCount, hasMore: pagination.offset + events.length < totalCount };
    });
  }

  /** Requests that come together, as the window's do, share one count. */
  #countBlocks(vaultId: string, vault: QueryConnection): Promise<ReadonlyMap<number, number>> {
    const pending = this.#pendingCounts.get(vaultId);
    if (pending) return pending;
    // The entry goes on failure too, or a failed count would be handed out from then on. The
    // removal runs only after the current code has finished, so it can't come before the set
    // below.
    const count = countBlocksPerDatastore(vault).finally(() => this.#pendingCounts.delete(vaultId));
    this.#pendingCounts.set(vaultId, count);
    return count;
  }

  /**
   * Wraps every public read. The empty answer also hides the failure from the caller, so the log
   * is where it shows.
   */
  async #answer<Answer>(
    failure: string,
    details: Readonly<Record<string, unknown>>,
    nothing: Answer,
    read: () => Promise<Answer>,
  ): Promise<Answer> {
    try {
      // The await matters: without it a rejected read would leave this method uncaught.
      return await read();
    } catch (error) {
      this.#logger.error(failure, { error, ...details });
      return nothing;
    }
  }
}

async function countBlocksPerDatastore(vault: QueryConnection): Promise<ReadonlyMap<number, number>> {
  // The span of ids can only overstate the number of blocks, as deletions leave gaps. Ids 1 to
  // 50,000 are counted right here and 1 to 50,001 in a thread; an overstated span merely costs a
  // thread that wasn't needed.
  const hasFew = vault.get<{ length: number }>(ID_RANGE)!.length <= FEW_BLOCKS;
  const rows = hasFew
    ? vault.all<BlockCount>(BLOCKS_PER_DATASTORE)
    : await readInThread<BlockCount>(vault, BLOCKS_PER_DATASTORE);
  return new Map(rows.map(({ datastore, count }) => [datastore, count]));
}

function toBreakdown<Item extends { readonly blockCount: number }>(items: readonly Item[]) {
  // Largest first. The sort is stable and makes a copy, so items with equal counts keep the id
  // order of the query.
  return {
    items: items.toSorted((one, other) => other.blockCount - one.blockCount),
    totalBlocks: sumOf(items, "blockCount"),
  };
}

/** Measures steps in milliseconds, to one decimal place. */
class StopWatch {
  /**
   * Must stay above the next field, whose initial value is read from it.
   */
  readonly #startedAt = performance.now();
  #lapStartedAt = this.#startedAt;

  /**
   * Gives the time since the previous lap and begins the next. The first lap counts from the
   * creation of the watch.
   */
  lap(): number {
    const startedAt = this.#lapStartedAt;
    this.#lapStartedAt = performance.now();
    return rounded(this.#lapStartedAt - startedAt);
  }

  total(): number {
    // Laps are rounded one by one, so their sum can differ from this by some tenths.
    return rounded(performance.now() - this.#startedAt);
  }
}

function rounded(milliseconds: number): number {
  // 12.34 becomes 123.4, then 123, then 12.3.
  return Math.round(milliseconds * 10) / 10;
}

function sumOf<Key extends string>(items: readonly Readonly<Record<Key, number>>[], key: Key): number {
  return items.reduce((sum, item) => sum + item[key], 0);
}

/** The start of a day so many days from then. Days are not always 24 hours long. */
function localMidnight(time: number, daysLater = 0): Date {
  const date = new Date(time);
  // Date carries days over the month's end: March 31 with 1 day later is April 1. Adding 24 hours
  // instead would miss midnight where clocks change, as a day can have 23 or 25 hours.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater);
}

function toLocalDate(date: Date): string {
  const twoDigits = (part: number) => String(part).padStart(2, "0");
  // Uses the local parts of the date, since toISOString would give the day in UTC. Months count
  // from 0, hence the 1.
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
