// Thousands of files wait in an inbox when it is switched on: how long it takes until each is on its way to be imported,
// beside bare hashing of the same files. The imports themselves are left out.
import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import Database from "better-sqlite3";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { writeWithoutStalling } from "../src/main/database/write-without-stalling.ts";
import { ExportFileThreads } from "../src/main/features/import-v2/archives/export-file-threads.ts";
import { mapConcurrently } from "../src/main/libs/map-concurrently.ts";
import { InboxImports } from "../src/main/services/inbox/inbox-imports.ts";
import {
  INBOX_CONCURRENCY,
  InboxRuntime,
  type InboxSurroundings,
} from "../src/main/services/inbox/inbox-runtime.ts";
import { INBOX_STABILITY_MS, InboxScanner } from "../src/main/services/inbox/intake/inbox-scanner.ts";
import { InboxSlotGate } from "../src/main/services/inbox/pipeline/inbox-slot-gate.ts";
import { compareSourceScan } from "./support/compare-source-scan.ts";
import { type Measurement, measure } from "./support/measure.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const WAITING_FILES = 5000;
const FILE_KB = 256;
const ROUNDS = 3;
const SEARCHED_FILES = 200_000;
const MOST_RATIO = 2;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();

try {
  await measureInbox();
  await compareSourceScan(join(folder, "files"), SEARCHED_FILES);
} finally {
  rmSync(folder, { recursive: true });
}

async function measureInbox(): Promise<void> {
  const inbox = join(folder, "Inbox");
  mkdirSync(inbox);
  for (let index = 0; index < WAITING_FILES; index += 1) {
    writeFileSync(
      join(inbox, `Letter ${index}.md`),
      `Dear Ada, this is letter ${index}. `.padEnd(FILE_KB * 1024),
    );
  }
  const threads = new ExportFileThreads(INBOX_CONCURRENCY);
  const rounds: { hashed: Measurement; lookedThrough: Measurement; again: Measurement }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const hashed = await measure(() => hashAll(inbox));
    const vault = openVault();
    const lookedThrough = await measure(() => lookThrough(vault, threads));
    // All is known now.
    const again = await measure(() => lookThrough(vault, threads));
    rounds.push({ hashed, lookedThrough, again });
    vault.close();
  }
  await threads.shutdown();

  const of = (value: (round: (typeof rounds)[number]) => number) => median(rounds.map(value));
  const hashedMs = of(({ hashed }) => hashed.ms);
  const ratio = of(({ hashed, lookedThrough }) => (lookedThrough.ms - INBOX_STABILITY_MS) / hashed.ms);
  const pauses = [
    of(({ lookedThrough }) => lookedThrough.longestPauseMs),
    of(({ hashed }) => hashed.longestPauseMs),
  ].map((ms) => ms.toFixed(0));
  console.log(`${WAITING_FILES} waiting files of ${FILE_KB} KB: hashing alone ${hashedMs.toFixed(0)} ms`);
  console.log(`  looked through in ${of(({ lookedThrough }) => lookedThrough.ms).toFixed(0)} ms`);
  console.log(
    `  ratio without the wait of ${INBOX_STABILITY_MS} ms: ${ratio.toFixed(2)} (at most ${MOST_RATIO})`,
  );
  console.log(`  longest pause ${pauses[0]} ms (hashing ${pauses[1]})`);
  console.log(`  the next time, when all are known: ${of(({ again }) => again.ms).toFixed(0)} ms`);
}

async function hashAll(inbox: string): Promise<void> {
  const names = await readdir(inbox);
  await mapConcurrently(names, INBOX_CONCURRENCY, async (name) =>
    createHash("sha256")
      .update(await readFile(join(inbox, name)))
      .digest("hex"),
  );
}

function openVault() {
  const path = join(folder, `${randomUUID()}.db`);
  createFilledVault(path, 0);
  const raw = new Database(path);
  raw.pragma("journal_mode = WAL");
  raw.pragma("synchronous = NORMAL");
  const connection = new QueryConnection(raw);
  const connect = () => connection;
  return {
    id: "vault-1",
    path: folder,
    databasePath: raw.name,
    connect,
    close: () => raw.close(),
    write: <Result>(work: (vault: QueryConnection) => Result) => writeWithoutStalling(connect, work),
  };
}

async function lookThrough(vault: ReturnType<typeof openVault>, threads: ExportFileThreads): Promise<void> {
  const config = { vaultId: vault.id, enabled: true, folderPath: null, createdAt: 1, updatedAt: 1 };
  const surroundings: InboxSurroundings = {
    eventBus: new CentralEventBus(),
    importStarter: {
      async handleStartImport() {
        const importId = randomUUID();
        return { accepted: true, importId, taskId: importId, message: "", estimatedTime: 0 };
      },
    },
    isImportRunning: () => true,
    publishEvent: () => {},
    listRunningTasks: () => [],
    createFileWatcher: () => ({ watch: async () => {}, unwatch: async () => {}, close: async () => {} }),
    threads,
  };
  const imports = new InboxImports(vault, {
    ...surroundings,
    stagingRoot: join(folder, "staging"),
    // None of them ends.
    room: new InboxSlotGate(WAITING_FILES),
    afterFailure: () => {},
  });
  const runtime = new InboxRuntime(vault, config, imports, surroundings);
  await new InboxScanner(runtime.pipeline).scan(runtime.folderPath);
  await runtime.pipeline.drain();
  await runtime.stop();
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!;
}
