import { closeSync, createReadStream, openSync, statSync, writeSync } from "node:fs";
import { dirname, join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import type { AbstractBasePlugin } from "../../src/main/features/import-v2/framework/abstract-base-plugin.ts";
import type { PluginInput } from "../../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../../src/main/features/import-v2/framework/temp-db-block.ts";
import { readJsonList } from "../../src/main/features/import-v2/plugins/ai-conversations/read-json-list.ts";
import { createImporterContext } from "./importer-context.ts";
import { openBareTable } from "./open-bare-table.ts";
import type { ZipfText } from "./zipf-text.ts";

interface ImporterBench {
  readonly plugin: Pick<AbstractBasePlugin, "execute">;
  readonly source: PluginInput["importInput"]["source"];
  /** The list of conversations. */
  readonly file: string;
  readonly conversationCount: number;
  /** What is said in a conversation, as its file holds it. None where the importer parses no markdown. */
  readonly textsOf?: (conversation: unknown) => readonly string[];
  /** Of a file that is no plain list. */
  readonly conversations?: AsyncGenerator<unknown>;
  /** Whether a block begins a conversation. */
  readonly isConversation?: (row: TempDbBlock) => boolean;
  readonly maxRatio: number;
  /** What an importer needs beside the common context, to read a service for instance. */
  readonly context?: object;
  /** Of what is read, when that is no file. */
  readonly megabytes?: number;
}

/**
 * Measures an importer of conversations. Beside it, on the same data, the bare parts of that work: the file's own parser,
 * one markdown parse of each text, and an insert of the same rows. They take turns batch by batch, so whatever else the
 * machine does slows both.
 */
export async function benchImporter(bench: ImporterBench): Promise<void> {
  const { plugin, source, file, conversationCount, maxRatio, isConversation = isRootEntry } = bench;
  const folder = source.type === "directory" ? source.path : dirname(file);
  const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
  await tempDb.initialize();
  const bare = openBareParts(bench, join(folder, "bare.db"));
  const heap = watchHeap(conversationCount);
  let bareMs = 0;
  let pausedMs = 0;
  let blockCount = 0;

  const insert = tempDb.insertNewStateBlocksBatch.bind(tempDb);
  const insertAndCatchUp = async (rows: readonly TempDbBlock[]) => {
    await insert(rows);
    blockCount += rows.length;
    const bareStartedAt = performance.now();
    const newConversations = rows.filter(isConversation).length;
    bare.insertAll(rows);
    for (let count = 0; count < newConversations; count += 1) await bare.parseNextConversation();
    const bareEndedAt = performance.now();
    bareMs += bareEndedAt - bareStartedAt;
    heap.note(newConversations);
    pausedMs += performance.now() - bareEndedAt;
  };

  const startedAt = performance.now();
  await plugin.execute({ importInput: { source } } as PluginInput, {
    ...createImporterContext(folder, insertAndCatchUp),
    tempDb: Object.assign(tempDb, { insertNewStateBlocksBatch: insertAndCatchUp }),
    ...bench.context,
  });
  const importerMs = performance.now() - startedAt - bareMs - pausedMs;
  await tempDb.close();
  bare.close();

  const megabytes = bench.megabytes ?? Math.round(statSync(file).size / 1e6);
  console.log(`${megabytes} MB, ${blockCount} blocks`);
  console.log(`importer ${seconds(importerMs)}, bare parts ${seconds(bareMs)}`);
  console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${maxRatio})`);
  console.log(`heap after each tenth: ${heap.mebibytes.join(", ")} MiB`);
}

const isRootEntry = ({ container, is_entry }: TempDbBlock): boolean => !container && is_entry;

function openBareParts({ file, textsOf = () => [], ...bench }: ImporterBench, path: string) {
  const conversations =
    bench.conversations ??
    readJsonList(createReadStream(file, { highWaterMark: 1024 * 1024 }), "the service");
  return {
    ...openBareTable(path),
    async parseNextConversation() {
      const { value } = await conversations.next();
      for (const text of textsOf(value)) {
        fromMarkdown(text, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] });
      }
    },
  };
}

/** Measures the heap after each tenth of the conversations. */
function watchHeap(conversationCount: number) {
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  const mebibytes: number[] = [];
  let seen = 0;
  return {
    mebibytes,
    note(newConversations: number): void {
      const tenth = conversationCount / 10;
      const before = seen;
      seen += newConversations;
      if (Math.floor(seen / tenth) === Math.floor(before / tenth)) return;
      collectGarbage();
      mebibytes.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
    },
  };
}

const seconds = (ms: number): string => `${(ms / 1000).toFixed(1)} s`;

/** The list may be longer than any text can be. */
export function writeConversations(file: string, count: number, make: (index: number) => object): void {
  const output = openSync(file, "w");
  for (let index = 0; index < count; index += 1) {
    writeSync(output, `${index === 0 ? "[" : ","}${JSON.stringify(make(index))}`);
  }
  writeSync(output, "]");
  closeSync(output);
}

/** About 5 kB of what assistants write: paragraphs, a list with code in it, and a table. */
export function writeAnswer(words: ZipfText): string {
  const paragraph = () =>
    `${words.words(60)} **${words.words(2)}** ${words.words(40)} \`${words.words(1)}\`.`;
  const item = (_: unknown, index: number) => `${index + 1}. ${words.words(20)}`;
  const code = Array.from({ length: 10 }, () => `   const ${words.words(1)} = "${words.words(4)}";`);
  return [
    paragraph(),
    `## ${words.words(4)}`,
    paragraph(),
    paragraph(),
    `${Array.from({ length: 6 }, item).join("\n")}\n\n   \`\`\`js\n${code.join("\n")}\n   \`\`\``,
    `| ${words.words(1)} | ${words.words(1)} |\n| --- | --- |\n| ${words.words(5)} | ${words.words(5)} |`,
    paragraph(),
  ].join("\n\n");
}
