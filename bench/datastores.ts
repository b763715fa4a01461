// A datastore of a million blocks is deleted out of a vault of more than two million, with all that hangs on it: by the
// application, and by one bare transaction that does the same. Meanwhile the window's thread searches and writes.
import { closeSync, copyFileSync, fsyncSync, mkdirSync, openSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { DatabaseAPI } from "../src/main/database/database-api.ts";
import { readInThread } from "../src/main/database/queries/read-in-thread.ts";
import type { DatastoreService } from "../src/main/services/datastore/datastore-service.ts";
import { openDeletions, VAULT } from "../src/main/services/datastore/deletion/testing/open-deletions.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { tidyMemory } from "./support/tidy-memory.ts";
import { wordOf } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const MAIL = 1;
const MAIL_SHARE = 0.45;
const MAX_RATIO = 2;
const MAX_STALL_MS = 50;
const IDLE_MS = 5_000;
const TICK_MS = 5;
const TICKS_PER_WRITE = 100;

const SIDE_ROWS = `
  INSERT INTO block_date_types (_id, type) VALUES (2, 'sent');
  INSERT INTO block_dates (block, type, date_value) SELECT _id, 2, mtime FROM block WHERE _id % 2 = 0;
  INSERT INTO annotation_block_types (_id, type) VALUES (1, 'quote');
  INSERT INTO annotation_block_index (block, type) SELECT _id, 1 FROM block WHERE _id % 2 = 1;
  INSERT INTO tag (_id, guid, name, ctime, mtime) VALUES (1, 'tag', 'Family', 1, 1);
  INSERT INTO tag_item_block (tag_id, block_id, added_at) SELECT 1, _id, 1 FROM block WHERE _id % 10 = 0;
  INSERT INTO canonical_entity (id, entity_kind, canonical_label, status, first_seen_at, last_seen_at)
    VALUES ('anna', 'person', 'Anna', 'active', 1, 1);
  INSERT INTO relation_assertion (id, subject_entity_id, relation_kind, object_entity_id, extractor_id,
      extractor_version, source_block_id, evidence_code, confidence, status, first_observed_at, last_observed_at)
    SELECT 'relation-' || _id, 'anna', 'wrote', 'anna', 'mail', '1', _id, 'sender', 1, 'active', 1, 1
    FROM block WHERE _id % 20 = 0;
  INSERT INTO assertion_evidence (assertion_id, block_id, evidence_kind, weight)
    SELECT id, source_block_id, 'mention', 1 FROM relation_assertion`;

const SEARCH = "SELECT rowid FROM fts_block WHERE fts_block MATCH ? LIMIT 1";
const OF_MAIL = `IN (SELECT _id FROM block WHERE datastore = ${MAIL})`;
const BARE_DELETION = `
  DELETE FROM block_dates WHERE block ${OF_MAIL};
  DELETE FROM annotation_block_index WHERE block ${OF_MAIL};
  DELETE FROM annotation_mark_index WHERE block ${OF_MAIL};
  DELETE FROM tag_item_block WHERE block_id ${OF_MAIL};
  DELETE FROM assertion_evidence WHERE block_id ${OF_MAIL};
  DELETE FROM relation_assertion WHERE source_block_id ${OF_MAIL};
  DELETE FROM block WHERE datastore = ${MAIL};
  DELETE FROM datastore WHERE _id = ${MAIL}`;

const folder = makeTemporaryFolder();
const vaultPath = join(folder, VAULT, `${VAULT}.db`);
try {
  mkdirSync(join(folder, VAULT));
  const original = prepareVault("datastores", Math.round(BLOCKS / MAIL_SHARE), SIDE_ROWS);
  takeFreshCopy(original);
  const bareMs = deleteBare();
  takeFreshCopy(original);
  const { deletionMs, blocksDeleted, idleStall, stalls, slowestWriteMs } = await deleteAsTheApplicationDoes();
  console.log(`${blocksDeleted} blocks: ${seconds(deletionMs)}, bare ${seconds(bareMs)}`);
  console.log(`ratio ${(deletionMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
  const [longest = 0] = stalls;
  console.log(`longest stall of the main thread: ${longest.toFixed(0)} ms (at most ${MAX_STALL_MS})`);
  console.log(`the next ones: ${stalls.slice(1, 6).map((stall) => stall.toFixed(0))} ms`);
  console.log(
    `longest stall before the deletion began, from what else the machine does: ${idleStall.toFixed(0)} ms`,
  );
  console.log(`slowest change to another source: ${slowestWriteMs.toFixed(0)} ms`);
} finally {
  rmSync(folder, { recursive: true });
}

/** On the disk before it is used, or the first write would have to wait for all of it. */
function takeFreshCopy(original: string): void {
  copyFileSync(original, vaultPath);
  const file = openSync(vaultPath, "r+");
  fsyncSync(file);
  closeSync(file);
}

function deleteBare(): number {
  const vault = new Database(vaultPath);
  vault.pragma("foreign_keys = OFF");
  vault.pragma("synchronous = NORMAL");
  const startedAt = performance.now();
  vault.transaction(() => vault.exec(BARE_DELETION))();
  const bareMs = performance.now() - startedAt;
  vault.close();
  return bareMs;
}

async function deleteAsTheApplicationDoes() {
  const { api, datastores, deletions, dbInfra, close } = await openDeletions(folder);
  await dbInfra.migrationManager.migrate("eventstore.db", "eventstore");
  await datastores.getDatastoreById(VAULT, MAIL); // The window has shown it before.
  tidyMemory();
  const idleWindow = keepWindowBusy(api, datastores);
  await sleep(IDLE_MS);
  const [idleStall = 0] = (await idleWindow.stop()).stalls;
  const window = keepWindowBusy(api, datastores);
  const startedAt = performance.now();
  const { error, blocksDeleted } = await deletions.handleDeleteDatastore({ vaultId: VAULT, id: MAIL });
  const deletionMs = performance.now() - startedAt;
  const measured = await window.stop();
  await close();
  if (error) throw new Error(error);
  return { deletionMs, blocksDeleted, idleStall, ...measured };
}

/** Measures how long the thread does not answer, the longest times first. */
function keepWindowBusy(api: DatabaseAPI, datastores: DatastoreService) {
  const stalls: number[] = [];
  let slowestWriteMs = 0;
  let lastWrite = Promise.resolve();
  let lastSearch: Promise<unknown> | undefined;
  const write = async () => {
    const startedAt = performance.now();
    const { success } = await datastores.updateDatastoreDescription(
      VAULT,
      MAIL + 1,
      `Written at ${startedAt}`,
    );
    if (!success) throw new Error("A change to another source was lost");
    slowestWriteMs = Math.max(slowestWriteMs, performance.now() - startedAt);
  };
  let lastTick = performance.now();
  let ticks = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    stalls.push(now - lastTick - TICK_MS);
    lastTick = now;
    ticks += 1;
    if (ticks % TICKS_PER_WRITE === 0) {
      lastSearch = readInThread(api.vault(VAULT), SEARCH, wordOf(100));
      lastWrite = lastWrite.then(write);
    }
  }, TICK_MS);
  return {
    async stop() {
      clearInterval(timer);
      await Promise.all([lastWrite, lastSearch]);
      return { stalls: stalls.toSorted((one, other) => other - one), slowestWriteMs };
    },
  };
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
