// A folder with 100,000 small files whose text stays out, imported beside a bare walk that reads and hashes each and inserts
// the same rows.
import { hash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import type { PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import { FilesystemPluginV2 } from "../src/main/features/import-v2/plugins/filesystem/filesystem-plugin-v2.ts";
import { createImporterContext } from "./support/importer-context.ts";
import { openBareTable } from "./support/open-bare-table.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const FILES = Number(process.argv[2] ?? 100_000);
const FILES_PER_FOLDER = 100;
const MAX_RATIO = 2.5;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const source = join(folder, "files");
try {
  writeSource();
  await run();
} finally {
  rmSync(folder, { recursive: true });
}

/** The importer and the bare walk take turns window by window, so whatever else the machine does slows both. */
async function run(): Promise<void> {
  const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
  await tempDb.initialize();
  const bare = openBareTable(join(folder, "bare.db"));
  const bareFiles = walkBare(source);
  let bareMs = 0;
  let blocks = 0;
  const insertNewStateBlocksBatch = async (rows: readonly TempDbBlock[]) => {
    await tempDb.insertNewStateBlocksBatch(rows);
    const startedAt = performance.now();
    bare.insertAll(rows);
    for (const { is_entry } of rows) if (is_entry) bareFiles.next();
    bareMs += performance.now() - startedAt;
    blocks += rows.length;
  };
  const startedAt = performance.now();
  const input = { importInput: { source: { type: "directory", path: source } } } as PluginInput;
  await new FilesystemPluginV2().execute(input, createImporterContext(folder, insertNewStateBlocksBatch));
  const importerMs = performance.now() - startedAt - bareMs;
  await tempDb.close();
  bare.close();
  console.log(`${FILES} files, ${blocks} blocks`);
  console.log(`importer ${seconds(importerMs)}, bare walk ${seconds(bareMs)}`);
  console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
}

function* walkBare(path: string): Generator<string> {
  for (const entry of readdirSync(path, { withFileTypes: true })) {
    const entryPath = join(path, entry.name);
    if (entry.isDirectory()) yield* walkBare(entryPath);
    else yield hash("sha256", readFileSync(entryPath));
  }
}

function writeSource(): void {
  for (let index = 0; index < FILES; index += 1) {
    const place = join(source, `folder ${Math.floor(index / FILES_PER_FOLDER)}`);
    if (index % FILES_PER_FOLDER === 0) mkdirSync(place, { recursive: true });
    writeFileSync(join(place, `${index}.log`), `Note ${index}\n`.repeat(1 + (index % 200)));
  }
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
