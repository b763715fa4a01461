/*
 * Checks on real files that forgotten words are gone from the bytes too, by searching the raw
 * contents of a temporary folder and not just asking SQLite. The helper openEvents migrates an
 * event store and hands out functions that share one connection: they fill it, search the files
 * beside it and query its text index. The usual course is to write, delete, run either single
 * overwriting tasks or a whole renewal, and then compare both views: the words must be gone, while
 * the other rows stay and can still be found. Further cases are lack of room, a file that vanishes
 * and marks left by earlier renewals.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { addRow } from "../testing/add-row.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { DatabaseRenewal } from "./database-renewal.ts";
import { isRenewed, RENEWED_WITH_TEXTS } from "./is-renewed.ts";
import { overwriteDeletedTexts } from "./overwrite-deleted-texts.ts";
import { overwriteInThread } from "./overwrite-in-thread.ts";

/**
 * A multiple of ten, as the tests expect exactly EVENTS / 10 words, here 40, and EVENTS * 0.9
 * other events, here 360.
 */
const EVENTS = 400;
/** Of letters that occur nowhere else: text indexes keep only what distinguishes a word from the one before it. */
const wordOf = (event: number) =>
  `${"qjxzvkwy"[event % 8]}${(event * 7919).toString(5).replace(/\d/g, (digit) => "QJXZV"[Number(digit)]!)}`;

/** An event store with a conversation of which every tenth event tells. */
async function openEvents() {
  const { connectionManager, migrationManager } = tempInfrastructure();
  expect(await migrationManager.migrate("eventstore.db", "eventstore")).toMatchObject({ success: true });
  const connection = connectionManager.getConnection("eventstore.db");
  const databasePath = connection.raw.name;
  const folder = dirname(databasePath);
  return {
    connection,
    connectionManager,
    migrationManager,
    databasePath,
    write() {
      for (let seq = 1; seq <= EVENTS; seq += 1) {
        // Event 10 gets a word: 10 % 8 picks "x", and 79190 is 10013230 in base 5, which makes
        // "xJQQJZXZQ". Event 11 gets "other b".
        const data = JSON.stringify({ text: seq % 10 ? `other ${seq.toString(36)}` : wordOf(seq) });
        addRow(connection, "events", { seq, id: `event ${seq}`, timestamp: 1, summary: "Told", data });
      }
    },
    countWordsInFiles() {
      // Takes in the log beside the database as well. Latin1 turns each byte into one character,
      // so binary pages can be searched like text, and lower case finds a word however the index
      // has folded it.
      const files = readdirSync(folder).map((name) =>
        readFileSync(join(folder, name), "latin1").toLowerCase(),
      );
      const words = Array.from({ length: EVENTS / 10 }, (_, index) => wordOf(10 * (index + 1)).toLowerCase());
      // Leaves out the first letter, which an index may not repeat when the word before begins
      // with the same one. "xJQQJZXZQ" is looked for as "jqqjzxzq".
      return words.filter((word) => files.some((file) => file.includes(word.slice(1)))).length;
    },
    countHits: (word: string) =>
      connection.all("SELECT rowid FROM events_fts WHERE events_fts MATCH ?", word).length,
  };
}

const DELETE_CONVERSATION = "DELETE FROM events WHERE seq % 10 = 0";

it("overwrites what is deleted, in the text index as well", async () => {
  const { connection, databasePath, write, countWordsInFiles, countHits } = await openEvents();
  write();
  // Proves that the search finds words at all; without this, the zero below would say nothing.
  expect(countWordsInFiles()).toBe(EVENTS / 10);
  connection.run(DELETE_CONVERSATION);
  await overwriteInThread([{ databasePath, work: "texts" }]);
  expect(countWordsInFiles()).toBe(0);
  expect(countHits("other")).toBe(EVENTS * 0.9);
});

it("overwrites a deleted text that was longer than all else in the text index", async () => {
  const { connection, databasePath, write, countWordsInFiles } = await openEvents();
  write();
  // Makes the file large while its text index stays small: whether an index is rebuilt or merged
  // must depend on its own pages, not on the size of the file.
  connection.run(
    "INSERT INTO event_blobs (event_seq, payload, original_size) VALUES (1, zeroblob(12000000), 1)",
  );
  connection.run(DELETE_CONVERSATION);
  await overwriteInThread([{ databasePath, work: "texts" }]);
  const others = Array.from({ length: 5_000 }, (_, index) => `other${index}`);
  // Takes seq 10 again, so that the same DELETE removes it, and wordOf(10), which is among the
  // words searched for. The 5,000 distinct words beside it make this text outweigh the rest of the
  // index.
  const data = JSON.stringify({ text: [wordOf(10), ...others].join(" ") });
  addRow(connection, "events", { seq: 10, id: "long", timestamp: 1, summary: "Told", data });
  connection.run(DELETE_CONVERSATION);
  await overwriteInThread([{ databasePath, work: "texts" }]);
  expect(countWordsInFiles()).toBe(0);
});

it("overwrites the copies that rows have left where they made room for others", async () => {
  const { connectionManager, migrationManager } = tempInfrastructure();
  expect(await migrationManager.migrate("memory.db", "memory")).toMatchObject({ success: true });
  const connection = connectionManager.getConnection("memory.db");
  for (let latest = 0; latest < 600; latest += 1) {
    addRow(connection, "agent_threads", { id: String(latest) });
    // Each new row has up to nine rows before it rewritten too: when 12 is added, 3 to 12 change.
    // Rows that grow have to move and leave copies behind.
    for (let thread = Math.max(latest - 9, 0); thread <= latest; thread += 1) {
      const words = thread % 10 === 7 ? "a secret diary, " : "a public place, ";
      // The length jumps between 1 and 90 repeats of 16 characters. Thread 7 gets 87 repeats when
      // latest is 7, and 28 when it is 8.
      const notes = words.repeat(((thread * 7 + latest * 211) % 90) + 1);
      connection.run("UPDATE agent_threads SET metadata = ? WHERE id = ?", notes, String(thread));
    }
  }
  // Hits the same rows as thread % 10 === 7 above, so every row with "secret" goes.
  connection.run("DELETE FROM agent_threads WHERE id LIKE '%7'");
  await overwriteDeletedTexts(connectionManager);
  const file = readFileSync(connection.raw.name);
  // "public" must still be there, or a file without any rows would pass as well.
  expect(["public", "secret"].map((word) => file.includes(word))).toEqual([true, false]);
});

it("writes what earlier versions have left anew, once there is room, and only once", async () => {
  const { connection, connectionManager, databasePath, write, countWordsInFiles, countHits } =
    await openEvents();
  // Stands for the earlier versions: rows deleted on this connection keep their bytes in the file.
  connection.raw.pragma("secure_delete = OFF");
  write();
  connection.run(DELETE_CONVERSATION);

  // 1000 free bytes are less than the renewal spares for other writers alone, so it gives up
  // before it touches the index or the file.
  await new DatabaseRenewal(
    connectionManager,
    async () => [],
    () => 1000,
  ).run();
  expect(countWordsInFiles()).toBeGreaterThan(0);

  // Measures the real disk this time, so the test needs more than 200 MB of free space.
  await new DatabaseRenewal(connectionManager, async () => ["datastore.rename"]).run();
  expect(countWordsInFiles()).toBe(0);
  expect(countHits("other")).toBe(EVENTS * 0.9);
  expect(readdirSync(dirname(databasePath)).filter((name) => name.endsWith(".db"))).toEqual([
    "eventstore.db",
  ]);

  const file = readFileSync(databasePath);
  // Gives a second renewal something to change: its task would bring this row from the log into
  // the main file, and the bytes would differ.
  connection.run("INSERT INTO event_blobs (event_seq, payload, original_size) VALUES (1, x'00', 1)");
  await new DatabaseRenewal(connectionManager, async () => ["datastore.rename"]).run();
  expect(readFileSync(databasePath).equals(file)).toBe(true);
});

it("doesn't bring back a database that was deleted meanwhile", async () => {
  const { connectionManager, databasePath } = await openEvents();
  await connectionManager.closeConnection("eventstore.db");
  // The renewal asks for the actions after it has seen the file and before a thread opens it,
  // which is the gap in which the file has to vanish.
  const deleteMeanwhile = async () => {
    rmSync(databasePath);
    return [];
  };
  // Resolves although the file is missing when its mark is read next: that error is caught and
  // logged for each database.
  await new DatabaseRenewal(connectionManager, deleteMeanwhile).run();
  expect(existsSync(databasePath)).toBe(false);
});

it("takes texts that earlier versions kept out of receipts and events, also where these were written anew before", async () => {
  const { connection, connectionManager, migrationManager, databasePath, countHits } = await openEvents();
  expect(await migrationManager.migrate("agent-receipts.db", "agent-receipts")).toMatchObject({
    success: true,
  });
  const receipts = connectionManager.getConnection("agent-receipts.db");
  const text = (outputText: string) => ({ augmentedBlocks: [{ sourceBlockId: 1, outputText }] });
  const promoted = JSON.stringify({ sourceBlockId: 2, outputText: "A quince by the wall" });
  // Has "outputText" as a value and not as a member's name, and belongs to a search, so it must
  // survive unchanged.
  const search = JSON.stringify({ query: "outputText" });
  const described = JSON.stringify({ ok: true, preview: { title: "A quince" } });
  const read = JSON.stringify({ blockId: 7, text: "A quince" });
  const renamed = JSON.stringify({ datastoreId: 3, newName: "Trees", note: "A quince" });
  addRow(receipts, "agent_run_receipts", { run_id: "run-1" });
  // The 300 reads and the renaming belong to no run. These 301 calls exceed the 200 that are taken
  // at once, so a second batch is needed.
  const invocations = [
    { run_id: "run-1", action_id: "augment.promote", inputs: promoted },
    { run_id: "run-1", action_id: "vault.search", inputs: search },
    { run_id: "run-1", action_id: "block.previewAiMetadata", inputs: described },
    ...Array.from({ length: 300 }, () => ({ run_id: null, action_id: "vault.getDocument", inputs: read })),
    { run_id: null, action_id: "datastore.rename", inputs: renamed },
    { run_id: null, run_execution_id: "run-3", action_id: "vault.search", inputs: search },
  ];
  for (const [step_index, invocation] of invocations.entries()) {
    addRow(receipts, "action_invocations", { ...invocation, step_index });
  }
  // Leaves refs empty, so that the action has to be recognized from the data itself.
  const addEvent = (seq: number, data: object) =>
    addRow(connection, "events", { seq, id: `event ${seq}`, refs: null, data: JSON.stringify(data) });
  addEvent(1, { "gen_ai.tool.name": "augment_summarize", result: text("A quince tree") });
  // Here the result is JSON within a string, which is replaced as a whole instead of losing one
  // member.
  addEvent(2, { toolName: "augment_summarize", result: [JSON.stringify(text("A quince again"))] });
  // Holds no text itself; the one in its blob is found through event_seq 3.
  addEvent(3, { toolName: "augment_translate", blobSeq: 3 });
  const toolName = "block.previewAiMetadata";
  addEvent(4, { toolName, result: JSON.parse(described) });
  const payload = Buffer.from(JSON.stringify(text("A quince once more")));
  connection.run("INSERT INTO event_blobs (event_seq, payload, original_size) VALUES (3, ?, 1)", payload);
  // Marks both files as renewed by an earlier version, which must not spare them while they still
  // hold such texts.
  for (const { raw } of [connection, receipts]) raw.pragma(`application_id = ${RENEWED_WITH_TEXTS[0]}`);

  await new DatabaseRenewal(connectionManager, async () => ["datastore.rename"]).run();
  for (const { raw } of [connection, receipts]) {
    expect(isRenewed(raw.name)).toBe(true);
    expect(readFileSync(raw.name).includes("quince")).toBe(false);
  }
  // DISTINCT folds the 300 equal reads into one row.
  const inputs = receipts.all<{ inputs: string }>("SELECT DISTINCT inputs FROM action_invocations");
  expect(inputs.map((row) => JSON.parse(row.inputs))).toEqual([
    { sourceBlockId: 2 },
    { query: "outputText" },
    { ok: true },
    { blockId: 7 },
    { datastoreId: 3, newName: "Trees" },
  ]);
  // Events 1 and 2 are still found by the name of their tool; only the texts have left them.
  expect(countHits("summarize")).toBe(2);
  expect(connection.get("SELECT data FROM events WHERE seq = 4")).toEqual({
    data: JSON.stringify({ toolName, result: { ok: true } }),
  });

  const file = readFileSync(databasePath);
  // Now the old mark stands on a file without such texts: it just gets the new mark, and the file
  // keeps its length.
  connection.raw.pragma(`application_id = ${RENEWED_WITH_TEXTS[0]}`);
  await new DatabaseRenewal(connectionManager, async () => ["datastore.rename"]).run();
  expect(isRenewed(databasePath)).toBe(true);
  expect(readFileSync(databasePath)).toHaveLength(file.length);
});
