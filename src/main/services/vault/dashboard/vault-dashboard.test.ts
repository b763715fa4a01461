/*
 * Tests the dashboard through its IPC channels against a real vault, and the summary sentences
 * directly. Before each test a new vault is created, the time zone is set and the clock is stopped
 * at a fixed noon. The helpers then write datastores, blocks and events straight into the tables,
 * and the tests ask the channels and compare the answers. Expected numbers follow from where an
 * event lies relative to that noon and to local midnights.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { VaultIpcChannel } from "../../../../../shared/channels/vault.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { startVaults } from "../testing/start-vaults.ts";
import type { ActivityFeed } from "./dashboard-records.ts";
import { generateEventSummary } from "./generate-event-summary.ts";

/**
 * The numbers go into the type column of event, and the keys complete the names of the record
 * tables, as in event_import.
 */
const TYPES = { import: 1, update: 2, delete: 3, reparse: 5, export: 6, rehydration: 7, rewind: 8 };
// Noon on the day after clocks went forward in Berlin.
const NOW = new Date(2025, 2, 31, 12).getTime();

let vault: QueryConnection;
/**
 * Fills in the vault's id, which a request can override with its own, as the test with an unknown
 * vault does.
 */
let ask: (channel: string, request?: object) => Promise<Record<string, unknown> | string>;

beforeEach(async () => {
  // Days are cut at local midnight both in JavaScript and in SQL, so the zone has to be fixed
  // before a test asks for them.
  vi.stubEnv("TZ", "Europe/Berlin");
  const vaults = await startVaults();
  const { id: vaultId } = await vaults.create("Notes");
  vault = vaults.api.vault(vaultId);
  ask = (channel, request = {}) => vaults.ask(channel, { vaultId, ...request });
  // Only Date is replaced. Real timers go on, so asynchronous work in the vault isn't held up.
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * Makes a datasource of the same name for each datastore, so both breakdowns can be checked by one
 * name.
 */
function addDatastore(name: string, blocks: number, status = "active"): number {
  const datasource = vault.run("INSERT INTO datasource (name, ctime, mtime) VALUES (?, 1, 1)", name);
  const { lastInsertRowid } = vault.run(
    `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
     VALUES (?, ?, '', ?, 1, 1, ?)`,
    `guid-${name}`,
    name,
    status,
    datasource.lastInsertRowid,
  );
  // Blocks get the mtimes 10, 20, 30 and so on, so a datastore with 2 blocks was last modified at
  // 20.
  for (let sequence = 1; sequence <= blocks; sequence += 1) {
    vault.run(
      `INSERT INTO block (source_uid, content, sequence, ctime, mtime, datastore, annotations_text,
         annotations_blocks, annotations_marks, id_path) VALUES (?, '', ?, 1, ?, ?, '', '', '', '[]')`,
      `${name}-${sequence}`,
      sequence,
      sequence * 10,
      lastInsertRowid,
    );
  }
  return Number(lastInsertRowid);
}

/**
 * Goes on counting across tests, which keeps the guids of events distinct.
 */
let events = 0;
/**
 * Without a record only the row in event is written, which is how an event without content is
 * made.
 */
function addEvent(
  type: keyof typeof TYPES,
  date: Date,
  record?: Record<string, unknown>,
  metadata: string | null = null,
) {
  events += 1;
  const { lastInsertRowid } = vault.run(
    "INSERT INTO event (guid, type, ctime, metadata) VALUES (?, ?, ?, ?)",
    `event-${events}`,
    TYPES[type],
    date.getTime(),
    metadata,
  );
  if (!record) return;
  // Asks the table itself which columns must have a value and have no default, and fills them with
  // 0. A test then names only the columns it is about.
  const required = vault
    .all<{ name: string }>(
      `SELECT name FROM pragma_table_info('event_${type}') WHERE "notnull" AND dflt_value IS NULL AND NOT pk`,
    )
    .map(({ name }) => [name, 0]);
  // Later spreads win: the record's own values replace the zeros and the empty guid.
  const row = { ...Object.fromEntries(required), event_id: lastInsertRowid, datastore_guid: "", ...record };
  vault.run(vault.compose.insertInto(`event_${type}`).values(row));
}

describe("the dashboard", () => {
  it("counts what the vault holds", async () => {
    addDatastore("mail", 2);
    addDatastore("chat", 3, "deleting");
    addDatastore("empty", 0);
    // 11:00 today, 00:01 today and 23:59 yesterday all lie within the last 24 hours, which makes 3
    // recent events. Yesterday's 11 blocks don't count for today, and neither do the 100 of the
    // update, since blocksAddedToday sums imports.
    addEvent("import", new Date(NOW - 3_600_000), { added_blocks: 5 });
    addEvent("update", new Date(2025, 2, 31, 0, 1), { added_blocks: 100, changed_blocks: 7 });
    addEvent("import", new Date(2025, 2, 30, 23, 59), { added_blocks: 11 });
    expect(await ask(VaultIpcChannel.DASHBOARD_STATS)).toEqual({
      totalBlocks: 5,
      totalDatastores: 3,
      totalDatasources: 3,
      recentActivity: 3,
      blocksAddedToday: 5,
      blocksChangedToday: 7,
    });
    expect(await ask(VaultIpcChannel.DATASOURCE_BREAKDOWN)).toMatchObject({
      totalBlocks: 5,
      items: [
        { datasourceName: "chat", blockCount: 3, datasourceType: "import", datastoreName: null },
        { datasourceName: "mail", blockCount: 2 },
        { datasourceName: "empty", blockCount: 0 },
      ],
    });
    // The datastore "chat" isn't active, so its 3 blocks are missing from this total. An empty
    // datastore has no block to take a time from and shows the current one.
    expect(await ask(VaultIpcChannel.DATASTORE_BREAKDOWN)).toMatchObject({
      totalBlocks: 2,
      items: [
        { datastoreGuid: "guid-mail", blockCount: 2, lastModified: 20, datastoreStatus: "active" },
        { datastoreName: "empty", blockCount: 0, lastModified: NOW },
      ],
    });
  });

  it("shows the days by the clock on the wall", async () => {
    // Has blocks but no noted entries, so its time is what entriesCountedSince has to name.
    addEvent("import", new Date(2025, 2, 29, 23, 59), { added_blocks: 1 });
    const noting = (added: number, changed: number, removed: number) => ({
      metadata: JSON.stringify({ entries: { added, changed, removed } }),
    });
    addEvent("update", new Date(2025, 2, 30, 0, 1), {
      added_blocks: 2,
      changed_blocks: 3,
      deleted_blocks: 4,
      ...noting(1, 2, 3),
    });
    // Unreadable metadata doesn't break the query. As no blocks are given, the event doesn't move
    // entriesCountedSince either.
    addEvent("update", new Date(2025, 2, 30, 1), { metadata: "damaged" });
    // Falls on the 30th together with the update: 4 + 5 make 9 deleted blocks, and 3 + 2 make 5
    // removed entries.
    addEvent("delete", new Date(2025, 2, 30, 23, 59), { deleted_blocks: 5, ...noting(0, 0, 2) });
    // Exactly midnight belongs to the day that begins. A rewind adds to the entries of that day
    // but not to its block counts.
    addEvent("rewind", new Date(2025, 2, 31), { added_blocks: 9, ...noting(1, 0, 0) });
    // Lies after today, so it must appear neither in the items nor in the totals.
    addEvent("import", new Date(2025, 3, 20), { added_blocks: 1000 });
    const point = (
      day: number,
      [added, updated, deleted]: readonly number[],
      [entriesAdded, changed, removed]: readonly number[],
    ) => ({
      date: `2025-03-${day}`,
      timestamp: new Date(2025, 2, day).getTime(),
      added,
      updated,
      deleted,
      entries: { added: entriesAdded, changed, removed },
    });
    expect(await ask(VaultIpcChannel.ACTIVITY_TREND, { days: 3 })).toEqual({
      items: [
        point(29, [1, 0, 0], [0, 0, 0]),
        point(30, [2, 3, 9], [1, 2, 5]),
        point(31, [0, 0, 0], [1, 0, 0]),
      ],
      entriesCountedSince: new Date(2025, 2, 29, 23, 59).getTime(),
      totalAdded: 3,
      totalUpdated: 3,
      totalDeleted: 9,
    });
    expect(await ask(VaultIpcChannel.ACTIVITY_TREND)).toMatchObject({ items: { length: 7 } });
    expect(await ask(VaultIpcChannel.ACTIVITY_TREND, { days: 0 })).toMatchObject({
      items: [],
      totalAdded: 0,
    });
  });

  it("takes a vault that cannot be read for an empty one", async () => {
    // With a table gone the queries throw, while the unknown id below fails at connecting. Both
    // have to end in the same empty answers.
    vault.run("DROP VIEW v_project_scope_datastores");
    vault.run("DROP TABLE event_import");
    const unknown = { vaultId: "vault-0" };
    for (const request of [{}, unknown]) {
      expect(await ask(VaultIpcChannel.DASHBOARD_STATS, request)).toMatchObject({ totalBlocks: 0 });
      expect(await ask(VaultIpcChannel.ACTIVITY_TREND, request)).toMatchObject({ items: [] });
      const page = { pagination: { limit: 1, offset: 0 } };
      expect(await ask(VaultIpcChannel.ACTIVITY_FEED, { ...page, ...request })).toEqual({
        events: [],
        totalCount: 0,
        hasMore: false,
      });
    }
  });
});

describe("the activity feed", () => {
  const read = async (filters: object = {}, pagination = { limit: 10, offset: 0 }) =>
    (await ask(VaultIpcChannel.ACTIVITY_FEED, { filters, pagination })) as unknown as ActivityFeed;

  it("tells what happened, the newest first", async () => {
    const datastore = addDatastore("Ann's mail", 0);
    const names = { datastoreName: "Old chats", datasourceName: "chat" };
    // The broken metadata costs only the notes. The name still comes from the datastore's row.
    addEvent("import", new Date(1000), {
      added_blocks: 4,
      datastore,
      datastore_guid: "guid-Ann's mail",
      metadata: "{broken",
    });
    // Its datastore no longer exists, so the names can come only from the metadata.
    addEvent("delete", new Date(2000), {
      deleted_blocks: 9,
      datastore: null,
      datastore_guid: "gone",
      metadata: JSON.stringify(names),
    });
    addEvent("rehydration", new Date(3000), undefined, '{"datastoresSucceeded":1,"totalBlocks":6}');
    // This update has no record and no metadata, and the rewind's record isn't one the feed joins.
    // Both are left out, which leaves 3 of 5 events.
    addEvent("update", new Date(4000));
    addEvent("rewind", new Date(5000), { datastore, datastore_guid: "x" });

    const { events: told, totalCount, hasMore } = await read();
    expect({ totalCount, hasMore }).toEqual({ totalCount: 3, hasMore: false });
    expect(told).toMatchObject([
      { type: "rehydration", summary: "Rehydrated 1 datastore with 6 blocks", datastoreId: null },
      {
        type: "delete",
        summary: "Deleted 9 blocks from Old chats",
        datasourceName: "chat",
        datastoreGuid: "gone",
      },
      { summary: "Imported 4 blocks to Ann's mail", datastoreId: datastore, datasourceName: null },
    ]);
    const summaries = async (filters: object) => (await read(filters)).events.map(({ summary }) => summary);
    // The id 999 matches nothing, so a result shows that the guid takes precedence.
    expect(await summaries({ datastoreGuid: "guid-Ann's mail", datastoreId: 999 })).toEqual([
      "Imported 4 blocks to Ann's mail",
    ]);
    expect(await summaries({ datastoreId: datastore })).toHaveLength(1);
    // The second value is bound as plain text. It equals no type, so just the deletion is found.
    expect(await summaries({ eventTypes: ["delete", "x' OR 1 --"] })).toHaveLength(1);
    // Both ends of the range are included.
    expect(await summaries({ dateRange: { start: 1000, end: 2000 } })).toHaveLength(2);
  });

  it("comes in pages", async () => {
    for (let index = 0; index < 25; index += 1) addEvent("import", new Date(index), { added_blocks: index });
    // Newest first, the counts run from 24 down to 0. Skipping 20 leaves 4 to 0, and 20 + 5 isn't
    // below 25, so nothing follows.
    const { events: last, ...rest } = await read({}, { limit: 10, offset: 20 });
    expect(last.map(({ addedBlocks }) => addedBlocks)).toEqual([4, 3, 2, 1, 0]);
    expect(rest).toEqual({ totalCount: 25, hasMore: false });
    expect(await read()).toMatchObject({ events: { length: 10 }, hasMore: true });
  });
});

describe("the summary of an event", () => {
  const counts = { addedBlocks: 0, changedBlocks: 0, deletedBlocks: 0, reparsedBlocks: 3, exportedBlocks: 8 };
  it.each([
    ["update", { addedBlocks: 1, changedBlocks: 2 }, null, "Added 1 and updated 2 blocks in Mail"],
    ["update", { addedBlocks: 1 }, null, "Added 1 blocks to Mail"],
    ["update", { changedBlocks: 2 }, null, "Updated 2 blocks in Mail"],
    ["update", { datastoreName: null }, null, "Updated datastore"],
    ["reparse", {}, null, "Reparsed 3 blocks in Mail"],
    ["export", {}, null, "Exported 8 blocks from Mail (2 files)"],
    ["rehydration", {}, '{"datastoresSucceeded":2}', "Rehydrated 2 datastores with 0 blocks"],
    ["rehydration", {}, "{broken", "Vault rehydrated"],
    ["rewind", {}, null, "Activity recorded"],
  ])("of type %s with %o and %s", (type, details, metadata, expected) => {
    // Details come last to replace the defaults. The cast lets the event do without fields that
    // the summary doesn't read.
    const event = { type, datastoreName: "Mail", filesCreated: 2, ...counts, ...details };
    expect(generateEventSummary(event as never, metadata)).toBe(expected);
  });
});
