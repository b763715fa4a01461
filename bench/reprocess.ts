// A ChatGPT export of 200,000 messages, imported into a vault as the application does it, and then read anew from the
// copy that the vault has kept. The first import is the baseline.
import { randomUUID } from "node:crypto";
import { closeSync, openSync, rmSync, statSync, writeSync } from "node:fs";
import { basename, join } from "node:path";
import Database from "better-sqlite3";
import type { ImportSource } from "../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { ImportWorkerExecutor } from "../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { extractReprocessSource } from "../src/main/features/import-v2/orchestration/reprocess/extract-reprocess-source.ts";
import { resolveReprocessSource } from "../src/main/features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import { measure } from "./support/measure.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const MESSAGES = Number(process.argv[2] ?? 200_000);
/**
 * The limit is only printed next to the ratio and stops nothing.
 */
const MAX_RATIO = 1.2;
const MESSAGES_PER_CONVERSATION = 40;
/**
 * Message n is created at FIRST_TIME + n, so the times differ and rise through the whole export.
 */
const FIRST_TIME = 1_600_000_000;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const exportPath = join(folder, "conversations.json");
const databasePath = join(folder, "vault.db");
const executor = new ImportWorkerExecutor(1);
executor.on("error", () => {}); // The import's own promise tells of it.

try {
  writeExport();
  createFilledVault(databasePath, 0);
  const size = statSync(exportPath).size;
  // The size comes from the finished file, so the export must have been written before. `as const`
  // keeps the type the literal "file" that ImportSource asks for.
  const source = { type: "file", path: exportPath, name: basename(exportPath), size } as const;
  const first = await measure(() => runImport(source));
  const { datastoreGuid = "", statistics } = first.result;
  // This depends on the first import, which has created the datastore and left a copy of its
  // source in the vault. The measured time includes finding and extracting that copy.
  const again = await measure(() => reprocess(datastoreGuid));
  // These counts belong to the second import alone. It reads the same messages into the same
  // datastore, so their sum should be 0.
  const { blocksAdded, blocksModified, blocksDeleted } = again.result.statistics.activity;

  console.log(
    `${Math.round(size / 1e6)} MB, ${MESSAGES} messages, ${statistics.activity.blocksAdded} blocks`,
  );
  console.log(`first import ${seconds(first.ms)}, read anew ${seconds(again.ms)}`);
  console.log(`ratio ${(again.ms / first.ms).toFixed(2)} (at most ${MAX_RATIO})`);
  console.log(`longest pause of the main thread ${again.longestPauseMs.toFixed(0)} ms`);
  console.log(`blocks that changed: ${blocksAdded + blocksModified + blocksDeleted} (at most 0)`);
} finally {
  await executor.shutdown();
  rmSync(folder, { recursive: true });
}

/**
 * Finds the kept copy through a connection of its own, extracts it into a temporary directory,
 * imports it into the datastore it came from and removes the directory.
 */
async function reprocess(datastoreGuid: string) {
  const vault = new Database(databasePath, { readonly: true });
  const resolution = await resolveReprocessSource(new QueryConnection(vault), folder, datastoreGuid);
  // The read-only connection is closed before the import starts to work on the same database.
  vault.close();
  // Throwing leads to the finally block, which shuts down the executor and deletes the folder.
  if (!resolution.ok) throw new Error(resolution.error.message);
  const { tempDir, importSource } = extractReprocessSource({
    source: resolution.source,
    temporaryRoot: folder,
  });
  const result = await runImport(importSource, datastoreGuid);
  // The extracted files must outlive the import, so they go only after it has ended.
  rmSync(tempDir, { recursive: true });
  return result;
}

/**
 * Both imports share this function, which keeps them comparable. Without a datastoreId the spread
 * adds no key at all; with one, the input names the existing datastore.
 */
async function runImport(source: ImportSource, datastoreId?: string) {
  const importId = randomUUID();
  const tempDbPath = join(folder, `${importId}.db`);
  const result = await executor.execute({
    importId,
    tempDbPath,
    vaultId: "vault",
    vaultPath: folder,
    debug: false,
    importInput: {
      datasourceName: "chatgpt",
      datastoreName: "Chats",
      datastoreDescription: "",
      importType: "manual",
      source,
      ...(datastoreId && { datastoreId }),
    },
    executionContext: {
      userId: "ann",
      vaultId: "vault",
      vaultPath: folder,
      dbPath: databasePath,
      tempDir: folder,
      readablePaths: [folder],
      writablePaths: [folder],
      importSourcePath: exportPath,
      externalResourcesPath: "",
    },
    // The gate is opened at once, so neither import waits for a decision.
    onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
  });
  // The removal counts for both imports. It has no `force`, so it throws if the import has not
  // left its temporary database in place.
  rmSync(tempDbPath);
  return result;
}

/**
 * Writes one conversation at a time, so the whole export never has to stand in memory as a single
 * string. Only 2000 different texts are made and then reused: message 2000 has the text of message
 * 0.
 */
function writeExport(): void {
  const text = new ZipfText(seededRandom(1));
  const texts = Array.from(
    { length: 2000 },
    () => `${text.words(30)}\n\n**${text.words(2)}** ${text.words(40)}`,
  );
  const file = openSync(exportPath, "w");
  for (let first = 0; first < MESSAGES; first += MESSAGES_PER_CONVERSATION) {
    const conversation = makeConversation(first, text.words(5), texts);
    // The first conversation opens the array and each later one brings the comma before it, which
    // leaves only the closing bracket to be written.
    writeSync(file, `${first === 0 ? "[" : ","}${JSON.stringify(conversation)}`);
  }
  writeSync(file, "]");
  closeSync(file);
}

/**
 * Builds a chain of nodes below a root without a message. For first = 40, the messages 40 to 79
 * are made, and message-41 has message-40 as its parent and message-42 as its only child.
 */
function makeConversation(first: number, title: string, texts: readonly string[]) {
  // The last conversation may be shorter: of 100 messages, the one that begins at 80 gets 20.
  const count = Math.min(MESSAGES_PER_CONVERSATION, MESSAGES - first);
  // The place counts through the whole export, so no two messages share an id. Only "root" recurs
  // in each conversation.
  const idOf = (place: number) => `message-${place}`;
  const nodes = Array.from({ length: count }, (_, position) => {
    const place = first + position;
    const message = {
      id: idOf(place),
      author: { role: position % 2 === 0 ? "user" : "assistant", name: null, metadata: {} },
      create_time: FIRST_TIME + place,
      update_time: null,
      status: "finished_successfully",
      content: { content_type: "text", parts: [texts[place % texts.length]] },
      metadata: { model_slug: "model" },
    };
    // Parent and children must agree in both directions: the first message hangs on the root, and
    // the last has no children.
    const parent = position === 0 ? "root" : idOf(place - 1);
    const children = position === count - 1 ? [] : [idOf(place + 1)];
    return [message.id, { id: message.id, message, parent, children }] as const;
  });
  const root = { id: "root", message: null, parent: null, children: [idOf(first)] };
  return {
    id: `conversation-${first}`,
    title,
    create_time: FIRST_TIME + first,
    update_time: null,
    mapping: { root, ...Object.fromEntries(nodes) },
  };
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
