// A million messages with 20,000 attachments, read by the importer, and once more when nothing has changed. Beside the first
// run, on the same data, the bare parts of that work: reading the rows and files, decoding the texts with their library, and
// an insert of the same blocks. They take turns, so whatever else the machine does slows both.
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import Database from "better-sqlite3";
import { Unarchiver } from "node-typedstream";
import type { PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import type { KnownBlocks } from "../src/main/features/import-v2/pipeline/known-blocks.ts";
import { IMessagePluginV2 } from "../src/main/features/import-v2/plugins/imessage/imessage-plugin-v2.ts";
import { SQL_QUERIES } from "../src/main/features/import-v2/plugins/imessage/source/messages-queries.ts";
import {
  addMessages,
  archiveText,
  messagesTime,
  writeMessages,
} from "../src/main/features/import-v2/plugins/imessage/testing/write-messages.ts";
import { createImporterContext } from "./support/importer-context.ts";
import { openBareTable } from "./support/open-bare-table.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const MESSAGES = Number(process.argv[2] ?? 1_000_000);
/**
 * One message in 50 has an attachment. MESSAGES / ATTACHMENTS gives that 50 back wherever the code
 * decides which ones.
 */
const ATTACHMENTS = MESSAGES / 50;
const CHATS = 500;
/**
 * Each batch is written in full, so the number of messages should be a multiple of this.
 */
const MESSAGES_AT_ONCE = 10_000;
const ATTACHMENT_BYTES = 50_000;
const MAX_RATIO = 2.5;
const MAX_UNCHANGED_SHARE = 0.2;
const FIRST_TIME = messagesTime("2012-01-01T00:00:00Z");
/**
 * This is 400 seconds, so a million messages cover about 12.7 years.
 */
const NANOSECONDS_BETWEEN_MESSAGES = 4e11;

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const folder = makeTemporaryFolder();
const path = join(folder, "chat.db");
// The source must be complete before the read-only connection below opens it, since such a
// connection can't create the file.
writeSource();

const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
await tempDb.initialize();
const bareTable = openBareTable(join(folder, "bare.db"));
const bareSource = new Database(path, { readonly: true });
/**
 * The iterator reads a row only when asked for the next one, so the cost of reading falls into the
 * bare time, spread over the batches.
 */
const bareRows = bareSource.prepare<[], { attributedBody: Buffer }>(SQL_QUERIES.message).iterate();
const heapMiB: number[] = [];
let bareMs = 0;
let pausedMs = 0;
let messageCount = 0;

/**
 * The awaited import stands on the left because operands are evaluated in order. Both totals are
 * read only after the import has filled them; put before the await, they would be read as 0.
 */
const firstMs = (await importOnce(insertAndCatchUp)) - bareMs - pausedMs;
// An iterator that hasn't finished keeps its connection busy, and better-sqlite3 refuses to close
// it in that state.
bareRows.return?.();
bareSource.close();
bareTable.close();
console.log(`${Math.round(statSync(path).size / 1e6)} MB, ${messageCount} messages`);
console.log(`importer ${seconds(firstMs)}, bare parts ${seconds(bareMs)}`);
console.log(`ratio ${(firstMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
console.log(`heap after each tenth: ${heapMiB.join(", ")} MiB`);

/**
 * The second run inserts nothing and does no bare work, so nothing is subtracted. recallBlocks is
 * evaluated before importOnce starts its clock, which keeps building the index out of the measured
 * time. Its answers come from tempDb, which therefore stays open until this run is over.
 */
const unchangedMs = await importOnce(async () => {}, recallBlocks());
console.log(
  `unchanged ${seconds(unchangedMs)}, ${(unchangedMs / firstMs).toFixed(2)} of it (at most ${MAX_UNCHANGED_SHARE})`,
);
await tempDb.close();
rmSync(folder, { recursive: true });

async function importOnce(
  insert: TempDatabase["insertNewStateBlocksBatch"],
  knownBlocks?: KnownBlocks,
): Promise<number> {
  const input = { importInput: { source: { type: "directory", path: folder } } } as PluginInput;
  // Spreading undefined adds nothing, so the first run's context gets no knownBlocks key from
  // here, not even an undefined one.
  const context = { ...createImporterContext(folder, insert), ...(knownBlocks && { knownBlocks }) };
  const startedAt = performance.now();
  await new IMessagePluginV2().execute(input, context);
  return performance.now() - startedAt;
}

/** What the first import brought, as a vault would tell it. */
function recallBlocks(): KnownBlocks {
  // countChildren searches by container, and without an index each count would read the whole
  // table.
  tempDb.run("CREATE INDEX IF NOT EXISTS new_state_container ON new_state (container)");
  const find = (uid: string) =>
    tempDb.get<{ metadata: string }>("SELECT metadata FROM new_state WHERE source_uid = ?", uid);
  // Only the child count and the metadata are answered from the first import. The other lookups
  // answer as if they knew nothing.
  return {
    find: () => undefined,
    contentOf: () => undefined,
    childrenOf: () => [],
    rootsFrom: () => [],
    // COUNT gives a row even when nothing matches, so the result is 0 and not undefined.
    countChildren: (uid) =>
      tempDb.get<{ count: number }>("SELECT COUNT(*) AS count FROM new_state WHERE container = ?", uid)!
        .count,
    // A uid without a row gives an empty object.
    metadataOf: (uid) => JSON.parse(find(uid)?.metadata ?? "{}"),
  };
}

/**
 * Inserts the importer's blocks, then does the bare work for the same number of messages, then
 * perhaps measures the heap. The bare time ends before the heap is looked at, so garbage
 * collection counts as a pause.
 */
async function insertAndCatchUp(rows: readonly TempDbBlock[]): Promise<void> {
  await tempDb.insertNewStateBlocksBatch(rows);
  const startedAt = performance.now();
  bareTable.insertAll(rows);
  for (const { container } of rows) {
    // Blocks without a container have no message row to read, so they must not advance the
    // iterator.
    if (container === null) continue;
    // Rows are taken in the query's order and not matched to the block. The totals agree as long
    // as each block in a container stands for one source row; with more blocks than rows, there
    // would be no value left here.
    Unarchiver.open(bareRows.next().value!.attributedBody).decodeAll();
    // The test sees the count before it goes up, and the file name takes the one off again. For
    // message 50 the test is 50 % 50, the count becomes 51, and 50.jpg is read. This must agree
    // with hasAttachment in makeMessage.
    if (messageCount++ % (MESSAGES / ATTACHMENTS) === 0) {
      createHash("sha256")
        .update(readFileSync(join(folder, "Attachments", `${messageCount - 1}.jpg`)))
        .digest("hex");
    }
  }
  const endedAt = performance.now();
  bareMs += endedAt - startedAt;
  // At 100,000 of a million messages the left side becomes 1 while the list is still empty, so one
  // reading is taken. If a batch passes two tenths at once, the next batch takes the reading still
  // due.
  if (Math.floor((messageCount * 10) / MESSAGES) > heapMiB.length) {
    collectGarbage();
    heapMiB.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
  }
  pausedMs += performance.now() - endedAt;
}

/** Their texts stand only in archives, as in every newer database. */
function writeSource(): void {
  const random = seededRandom(1);
  const text = new ZipfText(random);
  // Each text has 1 to 30 words. The messages go through these 2,000 archives in turn, so encoding
  // isn't repeated for each message.
  const texts = Array.from({ length: 2000 }, () => archiveText(text.words(1 + Math.floor(random() * 30))));
  const chats = Array.from({ length: CHATS }, (_, index) => ({
    ROWID: index + 1,
    guid: `chat ${index}`,
    style: 45,
    last_read_message_timestamp: FIRST_TIME,
    handles: [index + 1],
  }));
  // Each handle has the ROWID of its chat, which is why makeMessage can use one number for both
  // chat and handle_id.
  const handles = chats.map(({ ROWID }) => ({ ROWID, id: `+1650${5550000 + ROWID}`, service: "iMessage" }));
  const database = writeMessages(path, { chats, handles, messages: [] });
  database.exec("CREATE UNIQUE INDEX message_guid ON message (guid)");
  mkdirSync(join(folder, "Attachments"));
  for (let start = 0; start < MESSAGES; start += MESSAGES_AT_ONCE) {
    const made = Array.from({ length: MESSAGES_AT_ONCE }, (_, index) => makeMessage(start + index));
    // A message without an attachment adds an empty list, which flatMap drops.
    const attachments = made.flatMap(({ attachment }) => attachment ?? []);
    const messages = made.map(({ message }) => message);
    // One transaction for each batch saves a commit per message, and only one batch is held in
    // memory. The call to transaction just returns a function, hence the second pair of
    // parentheses.
    database.transaction(() => addMessages(database, { messages, attachments }))();
  }
  // Building these indexes after the rows are in costs less than updating them with each insert.
  database.exec(`
    CREATE INDEX join_chat ON chat_message_join (chat_id, message_id);
    CREATE INDEX join_message ON chat_message_join (message_id)`);
  database.close();

  function makeMessage(index: number) {
    const ROWID = index + 1;
    // The cube favours low numbers, so a few chats are long and many are short. A random 0.5
    // becomes 0.125 and gives chat 63, so about half of the messages fall into the first 63 of 500
    // chats.
    const chat = 1 + Math.floor(random() ** 3 * CHATS);
    const hasAttachment = index % (MESSAGES / ATTACHMENTS) === 0;
    const message = {
      ROWID,
      chat,
      guid: `message ${index}`,
      handle_id: chat,
      is_from_me: index % 2,
      service: "iMessage",
      date: FIRST_TIME + index * NANOSECONDS_BETWEEN_MESSAGES,
      attributedBody: texts[index % texts.length],
      is_read: 1,
      is_delivered: 1,
      item_type: 0,
      cache_has_attachments: Number(hasAttachment),
    };
    if (!hasAttachment) return { message };
    const name = `${index}.jpg`;
    // The buffer is filled with the repeated file name, so the files have equal sizes but
    // different contents and hashes.
    writeFileSync(join(folder, "Attachments", name), Buffer.alloc(ATTACHMENT_BYTES, name));
    // The database names a path in the home folder, while the bytes lie in the Attachments folder
    // beside the database.
    const filename = `~/Library/Messages/Attachments/${name}`;
    const facts = { guid: `at ${index}`, filename, mime_type: "image/jpeg", transfer_state: 5 };
    return { message, attachment: { ROWID, message: ROWID, ...facts } };
  }
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
