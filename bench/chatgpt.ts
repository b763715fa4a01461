// A ChatGPT export of 1 GB in one file, read by its importer. Beside it, on the same data, the bare parts of that work:
// the file's own parser, one markdown parse of each text, and an insert of the same rows. They take turns batch by
// batch, so whatever else the machine does slows both.
import { closeSync, createReadStream, mkdtempSync, openSync, rmSync, statSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import Database from "better-sqlite3";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { CancellationToken } from "../src/main/features/import-v2/framework/cancellation-token.ts";
import type { PluginContext, PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import { TEMP_DB_SCHEMA } from "../src/main/features/import-v2/framework/temp-db-schema.ts";
import { readJsonList } from "../src/main/features/import-v2/plugins/ai-conversations/read-json-list.ts";
import { ChatGPTPluginV2 } from "../src/main/features/import-v2/plugins/chatgpt/chatgpt-plugin-v2.ts";
import { WorkerFsApi } from "../src/main/filesystem/worker/worker-fs-api.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

interface WrittenConversation {
  readonly mapping: Record<string, { readonly message: { content: { parts: string[] } } | null }>;
}

const MESSAGES = Number(process.argv[2] ?? 200_000);
const MAX_RATIO = 2.5;
const MESSAGES_PER_CONVERSATION = 40;
const CONVERSATIONS = Math.ceil(MESSAGES / MESSAGES_PER_CONVERSATION);
const FIRST_TIME = 1_600_000_000;

const text = new ZipfText(seededRandom(1));
const TEXTS = Array.from({ length: 2000 }, writeAnswer);

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const folder = mkdtempSync(join(tmpdir(), "kestrune-bench-"));
const path = join(folder, "conversations.json");
writeExport();
const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
await tempDb.initialize();
const bare = openBareParts();
const heapMiB: number[] = [];
let conversationsSeen = 0;
let bareMs = 0;
let pausedMs = 0;

const startedAt = performance.now();
const { metadata } = await new ChatGPTPluginV2().execute(
  { importInput: { source: { type: "file", path } } } as PluginInput,
  createContext(),
);
const importerMs = performance.now() - startedAt - bareMs - pausedMs;
const megabytes = Math.round(statSync(path).size / 1e6);
await tempDb.close();
bare.close();
rmSync(folder, { recursive: true });

console.log(`${megabytes} MB, ${metadata.messagesProcessed} messages, ${metadata.blockCount} blocks`);
console.log(`importer ${seconds(importerMs)}, bare parts ${seconds(bareMs)}`);
console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
console.log(`heap after each tenth: ${heapMiB.join(", ")} MiB`);

function createContext(): PluginContext {
  const ignore = () => {};
  const executionContext = {
    ...{ userId: "", vaultId: "", vaultPath: "", dbPath: "", tempDir: "" },
    ...{ readablePaths: [folder], writablePaths: [], importSourcePath: "", externalResourcesPath: "" },
  };
  return {
    fsApi: new WorkerFsApi({ executionContext }),
    tempDb: { insertNewStateBlocksBatch: insertAndCatchUp } as unknown as TempDatabase,
    cancellationToken: new CancellationToken(),
    logger: { debug: ignore, info: ignore, warn: console.warn, error: console.error },
    emitProgress: ignore,
    pushWarning: console.warn,
    reportUnread: ignore,
  };
}

async function insertAndCatchUp(rows: readonly TempDbBlock[]): Promise<void> {
  await tempDb.insertNewStateBlocksBatch(rows);
  const bareStartedAt = performance.now();
  bare.insertAll(rows);
  for (const { container } of rows) {
    if (container === null) await bare.parseNextConversation();
  }
  const bareEndedAt = performance.now();
  bareMs += bareEndedAt - bareStartedAt;
  noteHeap(rows.filter(({ container }) => container === null).length);
  pausedMs += performance.now() - bareEndedAt;
}

function openBareParts() {
  const database = new Database(join(folder, "bare.db"));
  database.pragma("journal_mode = MEMORY");
  database.pragma("synchronous = OFF");
  database.exec(TEMP_DB_SCHEMA);
  const insert = database.prepare(
    `INSERT INTO new_state (source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container,
       sequence, metadata)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const conversations = readJsonList(createReadStream(path, { highWaterMark: 1024 * 1024 }), "ChatGPT");
  return {
    insertAll: database.transaction((rows: readonly TempDbBlock[]) => {
      for (const { source_uid, content, ctime, mtime, structure_type, ...row } of rows) {
        const { is_boundary, is_entry, container, sequence, metadata } = row;
        const flags = [Number(is_boundary), Number(is_entry)];
        insert.run(
          source_uid,
          content,
          ctime,
          mtime,
          structure_type,
          ...flags,
          container,
          sequence,
          metadata,
        );
      }
    }),
    async parseNextConversation() {
      const { value } = await conversations.next();
      for (const { message } of Object.values((value as WrittenConversation).mapping)) {
        for (const part of message?.content.parts ?? []) {
          fromMarkdown(part, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] });
        }
      }
    },
    close: () => database.close(),
  };
}

function writeExport(): void {
  const file = openSync(path, "w");
  for (let index = 0; index < CONVERSATIONS; index += 1) {
    writeSync(file, `${index === 0 ? "[" : ","}${JSON.stringify(makeConversation(index))}`);
  }
  writeSync(file, "]");
  closeSync(file);
}

function makeConversation(index: number) {
  const nodes = Array.from({ length: MESSAGES_PER_CONVERSATION }, (_, position) => {
    const place = index * MESSAGES_PER_CONVERSATION + position;
    const id = `message-${place}`;
    const message = {
      id,
      author: { role: position % 2 === 0 ? "user" : "assistant", name: null, metadata: {} },
      create_time: FIRST_TIME + place,
      update_time: null,
      content: { content_type: "text", parts: [TEXTS[place % TEXTS.length]!] },
      ...{ status: "finished_successfully", end_turn: true, weight: 1, recipient: "all" },
      metadata: { model_slug: "model", timestamp_: "absolute", citations: [], content_references: [] },
    };
    const parent = position === 0 ? "root" : `message-${place - 1}`;
    const children = position === MESSAGES_PER_CONVERSATION - 1 ? [] : [`message-${place + 1}`];
    return [id, { id, message, parent, children }] as const;
  });
  const root = { id: "root", message: null, parent: null, children: [nodes[0]![0]] };
  return {
    ...{
      id: `conversation-${index}`,
      title: text.words(5),
      create_time: FIRST_TIME + index,
      update_time: null,
    },
    mapping: { root, ...Object.fromEntries(nodes) },
  };
}

/** About 5 kB of what assistants write: paragraphs, a list with code in it, and a table. */
function writeAnswer(): string {
  const paragraph = () => `${text.words(60)} **${text.words(2)}** ${text.words(40)} \`${text.words(1)}\`.`;
  const item = (_: unknown, index: number) => `${index + 1}. ${text.words(20)}`;
  const code = Array.from({ length: 10 }, () => `   const ${text.words(1)} = "${text.words(4)}";`).join("\n");
  return [
    ...[paragraph(), `## ${text.words(4)}`, paragraph(), paragraph()],
    `${Array.from({ length: 6 }, item).join("\n")}\n\n   \`\`\`js\n${code}\n   \`\`\``,
    `| ${text.words(1)} | ${text.words(1)} |\n| --- | --- |\n| ${text.words(5)} | ${text.words(5)} |`,
    paragraph(),
  ].join("\n\n");
}

function noteHeap(newConversations: number): void {
  const tenth = CONVERSATIONS / 10;
  const before = conversationsSeen;
  conversationsSeen += newConversations;
  if (Math.floor(conversationsSeen / tenth) === Math.floor(before / tenth)) return;
  collectGarbage();
  heapMiB.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
