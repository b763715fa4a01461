// How good an import was: a folder of Markdown notes is imported as the application does it, and then held against its
// source. Then the blocks are multiplied to a million and counted, beside a bare loop that reads each row and parses its
// metadata once.
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../src/main/core/workers/locate-worker-script.ts";
import { ImportWorkerExecutor } from "../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { readNativeCounters } from "../src/main/services/fidelity/counters/read-native-counters.ts";
import { runAnalysisThread } from "../src/main/services/fidelity/run-analysis-thread.ts";
import { type Measurement, measure } from "./support/measure.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { writeNotes } from "./support/write-notes.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

/**
 * The first argument sets the number of notes, and 15,000 are written without one.
 */
const NOTES = Number(process.argv[2] ?? 15_000);
/**
 * The copied datastore grows to exactly this many blocks, however many the import yields.
 */
const COUNTED_BLOCKS = 1_000_000;
const ROUNDS = 3;
/**
 * These limits are only printed beside the measured values. Going beyond one changes neither the
 * exit code nor the course of the run.
 */
const LIMITS = { countingRatio: 2, importShare: 0.5, pauseMs: 50 };
/**
 * This guid ends up inside an SQL string literal in multiplyBlocks, so it must not contain a
 * quote.
 */
const MANY = "many-notes";

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const notesFolder = join(folder, "notes");
const vaultDatabasePath = join(folder, "vault.db");
const executor = new ImportWorkerExecutor(1, locateWorkerScript("import-worker.ts"));
executor.on("error", () => {}); // The import's own promise tells of it.

try {
  writeNotes(notesFolder, NOTES, new ZipfText(seededRandom(1)));
  createFilledVault(vaultDatabasePath, 0);
  const imported = await measure(runImport);
  // The import's executor is shut down before the analysis is timed, so the two do not overlap.
  // The finally block calls shutdown again for runs that fail before they get here.
  await executor.shutdown();
  const { datastoreGuid, eventSequence } = imported.result;
  const analysed = await measure(() => analyse(datastoreGuid!, eventSequence ?? null));
  const { analysisType, overallGrade } = analysed.result.result;
  console.log(`import ${seconds(imported.ms)}, ${analysisType} analysis ${seconds(analysed.ms)}`);
  console.log(`grade ${overallGrade}, ${analysed.result.warnings.length} warnings`);
  printShare("share of the import's time", analysed, imported.ms);

  // This has to follow the analysis of the real import, because it drops the vault's triggers and
  // adds a second datastore.
  multiplyBlocks(datastoreGuid!);
  // The copied datastore has no import of its own behind it, hence no event sequence to pass on.
  const many = await measure(() => analyse(MANY, null));
  console.log(`${COUNTED_BLOCKS} blocks: ${many.result.result.analysisType} analysis ${seconds(many.ms)}`);
  printPause(many);
  compareCounting();
} finally {
  await executor.shutdown();
  rmSync(folder, { recursive: true });
}

/**
 * Each call takes a fresh id and names its temporary database after it. That file lies in the
 * benchmark's folder and goes away with it.
 */
function runImport() {
  const importId = randomUUID();
  return executor.execute({
    importId,
    tempDbPath: join(folder, `${importId}.db`),
    vaultId: "vault-1",
    vaultPath: folder,
    debug: false,
    importInput: {
      datasourceName: "markdown",
      datastoreName: "Notes",
      datastoreDescription: "",
      importType: "auto",
      source: { type: "directory", path: notesFolder },
    },
    executionContext: {
      userId: "ann",
      vaultId: "vault-1",
      vaultPath: folder,
      dbPath: vaultDatabasePath,
      tempDir: folder,
      readablePaths: [folder],
      writablePaths: [folder],
      importSourcePath: notesFolder,
      externalResourcesPath: "",
    },
    // The gate is answered at once with leave to proceed, so no waiting for a decision enters the
    // measured time.
    onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
  });
}

/**
 * Nothing keeps the AbortController, so its signal never fires and the analysis runs to its end.
 */
function analyse(datastoreGuid: string, eventSequence: number | null) {
  const task = {
    datasourceName: "markdown",
    datastoreGuid,
    vaultId: "vault-1",
    correlationId: "bench",
    eventSequence,
    eventPackagePath: null,
    vaultDatabasePath,
    vaultPath: folder,
  };
  return runAnalysisThread(task, new AbortController().signal);
}

/**
 * Copies the datastore's row under the guid MANY and then the imported blocks into it, over and
 * over, until COUNTED_BLOCKS are reached. The originals stay as they are.
 */
function multiplyBlocks(datastoreGuid: string): void {
  const vault = new Database(vaultDatabasePath);
  // SQLite no longer waits for the disk. A power cut could ruin the file, which matters little for
  // a vault that is deleted at the end.
  vault.pragma("synchronous = OFF");
  // Builds an INSERT ... SELECT in which each column selects itself unless `changes` holds an SQL
  // expression for it. With the columns _id, guid and name and a changed guid, it reads INSERT
  // INTO datastore (guid,name) SELECT 'many-notes',name FROM datastore WHERE guid = ?. Strings in
  // `changes` must bring their own quotes.
  const copyRow = (table: string, changes: Readonly<Record<string, string>>, condition: string) => {
    // table_info leaves out generated columns, which an INSERT could not fill anyway.
    const columns = vault.pragma(`table_info(${table})`) as { name: string }[];
    // A copy must not carry over the _id of its source, since both rows live in the same table.
    const names = columns.map(({ name }) => name).filter((name) => name !== "_id");
    const values = names.map((name) => changes[name] ?? name);
    return `INSERT INTO ${table} (${names}) SELECT ${values} FROM ${table} WHERE ${condition}`;
  };
  vault.prepare(copyRow("datastore", { guid: `'${MANY}'` }, "guid = ?")).run(datastoreGuid);
  const idOf = vault.prepare<[string], number>("SELECT _id FROM datastore WHERE guid = ?").pluck();
  const source = idOf.get(datastoreGuid)!;
  const target = idOf.get(MANY)!;
  // No trigger may run for each of the million copied rows. The names are collected with all()
  // first, because the connection cannot change the schema while a statement is still being
  // iterated.
  for (const { name } of vault.prepare("SELECT name FROM sqlite_master WHERE type = 'trigger'").all() as {
    name: string;
  }[]) {
    vault.exec(`DROP TRIGGER "${name}"`);
  }
  const copyBlocks = vault.prepare(
    copyRow("block", { datastore: `${target}` }, `datastore = ${source} LIMIT ?`),
  );
  // Each run copies the whole source or what is still missing, whichever is less. With 300,000
  // source blocks, `missing` goes from 1,000,000 to 700,000, 400,000, 100,000 and 0. The copies
  // belong to the target, so the source never grows, and it must hold at least one block for the
  // loop to end.
  for (let missing = COUNTED_BLOCKS; missing > 0; ) missing -= copyBlocks.run(missing).changes;
  vault.close();
}

/** They take turns, so whatever else the machine does slows both. */
function compareCounting(): void {
  const vault = new Database(vaultDatabasePath, { readonly: true });
  let countingMs = 0;
  let bareMs = 0;
  for (let round = 0; round < ROUNDS; round += 1) {
    bareMs += time(() => readAndParse(vault));
    countingMs += time(() => readNativeCounters(vault, MANY));
  }
  vault.close();
  console.log(`counting ${seconds(countingMs / ROUNDS)}, bare loop ${seconds(bareMs / ROUNDS)}`);
  console.log(`ratio ${(countingMs / bareMs).toFixed(2)} (at most ${LIMITS.countingRatio})`);
}

/**
 * The bare loop selects container and is_entry too, though it uses only the metadata. Rows are
 * iterated rather than collected, so memory for a million of them is not part of the baseline.
 */
function readAndParse(vault: Database.Database): void {
  const rows = vault
    .prepare<[string], { metadata: string | null }>(
      `SELECT container, is_entry, metadata FROM block
       WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?)`,
    )
    .iterate(MANY);
  for (const { metadata } of rows) if (metadata !== null) JSON.parse(metadata);
}

/**
 * The work must be synchronous, as a promise that it returned would not be awaited.
 */
function time(work: () => void): number {
  const startedAt = performance.now();
  work();
  return performance.now() - startedAt;
}

/**
 * An analysis of 3 s after an import of 10 s is printed as 0.30.
 */
function printShare(label: string, measurement: Measurement, wholeMs: number): void {
  console.log(`${label} ${(measurement.ms / wholeMs).toFixed(2)} (at most ${LIMITS.importShare})`);
  printPause(measurement);
}

function printPause({ longestPauseMs }: Measurement): void {
  console.log(`longest pause of the main thread ${longestPauseMs.toFixed(0)} ms (at most ${LIMITS.pauseMs})`);
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
