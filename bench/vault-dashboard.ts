// The dashboard and the activity feed of a vault with a million blocks and years of activity, against the bare
// statements that count the same. Each answer has 100 ms.
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { VaultDashboard } from "../src/main/services/vault/dashboard/vault-dashboard.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

/**
 * A smaller number can be given as the first argument for a quicker run.
 */
const BLOCKS = Number(process.argv[2] ?? 1_000_000);
/**
 * At one event an hour, 20,000 reach back about 833 days, a little over two years.
 */
const EVENTS = 20_000;
const ROUNDS = 21;
const LIMIT_MS = 100;
const HOUR_MS = 3_600_000;
/**
 * The parameters are the event's id, its sequence number and the offset of the datastore, in this
 * order. An offset past the last datastore selects no row, and then nothing is inserted.
 */
const UPDATE_EVENT = `
  INSERT INTO event_update (event_id, datastore, datastore_guid, added_blocks, added_root_blocks, word_count,
    character_count, unchanged_blocks, changed_blocks, deleted_blocks, unchanged_root_blocks, changed_root_blocks,
    deleted_root_blocks, event_sequence, metadata)
  SELECT ?, _id, guid, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, ?, '{"datasourceName":"Mail"}'
  FROM datastore ORDER BY _id LIMIT 1 OFFSET ?`;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
try {
  // SQLite creates the file of a database, but not the folder it lies in.
  mkdirSync(join(folder, "vault-1a"));
  const path = join(folder, "vault-1a", "vault-1a.db");
  createFilledVault(path, BLOCKS);
  const vault = new QueryConnection(new Database(path));
  addEvents(vault);
  await compare(vault);
  // Closed before the folder is removed, so that no open file stands in the way.
  vault.raw.close();
} finally {
  rmSync(folder, { recursive: true });
}

/** An update of some datastore in each of the last hours. */
function addEvents(vault: QueryConnection): void {
  // Read once, so that neighbouring events lie exactly one hour apart however long the inserts
  // take.
  const now = Date.now();
  // One transaction for all events. Otherwise each of the two inserts per event would be committed
  // by itself, 40,000 times in all.
  vault.transaction(() => {
    for (let index = 0; index < EVENTS; index += 1) {
      const time = now - index * HOUR_MS;
      const { lastInsertRowid } = vault.run(
        "INSERT INTO event (guid, type, ctime) VALUES (?, 2, ?)",
        `event-${index}`,
        time,
      );
      // The update hangs on the row id of the event just inserted. The remainder spreads the
      // updates in turn over offsets 0 to 6: event 9 goes to the third datastore.
      vault.run(UPDATE_EVENT, lastInsertRowid, index, index % 7);
    }
  });
}

async function compare(vault: QueryConnection): Promise<void> {
  // Whichever vault is asked for, the dashboard gets this one open connection.
  const dashboard = new VaultDashboard(async () => vault, OTelLoggerFactory.getLogger("kestrune.bench"));
  const perDatastore = "SELECT datastore, count(*) FROM block GROUP BY datastore";
  const page = { pagination: { limit: 50, offset: 0 } };
  // Each answer stands beside a statement that reads the same tables. The bare sum for the trend
  // covers all days, not just the last 30.
  const answers: [name: string, answer: () => Promise<unknown>, bare: string][] = [
    ["counters", () => dashboard.getDashboardStats("vault-1a"), "SELECT count(*) FROM block"],
    ["blocks per datasource", () => dashboard.getDatasourceBreakdown("vault-1a"), perDatastore],
    ["blocks per datastore", () => dashboard.getDatastoreBreakdown("vault-1a"), perDatastore],
    [
      "trend of 30 days",
      () => dashboard.getActivityTrend("vault-1a", 30),
      "SELECT sum(added_blocks) FROM event_update",
    ],
    [
      "activity feed",
      () => dashboard.getActivityFeed("vault-1a", page),
      "SELECT count(*) FROM event JOIN event_update ON event_id = _id",
    ],
  ];
  // Comes before the single measurements, so that these have not yet brought the pages of the
  // database into memory for the dashboard's connection. All five answers are begun before the
  // first is awaited.
  const startedAt = performance.now();
  await Promise.all(answers.map(([, answer]) => answer()));
  console.log(`all at once, as the window first asks: ${(performance.now() - startedAt).toFixed(1)} ms`);
  for (const [name, answer, sql] of answers) {
    const answerMs = await medianOf(answer);
    // The bare statement opens the same file by a connection of its own in each round, so opening
    // and closing are part of its time.
    const bareMs = await medianOf(async () => readBare(vault.raw.name, sql));
    // Exactly 100 ms still counts as within.
    const verdict = answerMs <= LIMIT_MS ? "within" : "BEYOND";
    console.log(`${name}: ${answerMs.toFixed(1)} ms, bare ${bareMs.toFixed(1)} ms`);
    console.log(`ratio ${(answerMs / bareMs).toFixed(2)}, ${verdict} ${LIMIT_MS} ms`);
  }
}

function readBare(path: string, sql: string): void {
  const database = new Database(path, { readonly: true });
  // Fetches every row, as a statement that is merely prepared would do no work.
  database.prepare(sql).all();
  database.close();
}

async function medianOf(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  // With 21 rounds this is index 10, the middle one: ten are as fast or faster, ten as slow or
  // slower.
  return times.toSorted((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}
