// A vault of a million blocks is brought from version 31 to the newest by the migration worker, and by the bare
// statements.
import { copyFileSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { ThreadPool } from "../src/main/core/workers/thread-pool.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { createWorkerDatabaseApiShim } from "../src/main/database/vault/migrations/migrate-vault-batch.ts";
import type {
  MigrationPipelinePayload,
  MigrationPipelineResult,
} from "../src/main/database/vault/migrations/migration-pipeline.ts";
import { runVaultMigrationSteps } from "../src/main/database/vault/migrations/run-vault-migration-steps.ts";
import { buildEarlyVault } from "../src/main/database/vault/migrations/testing/early-vault.ts";
import {
  BLOCK_FULL_TEXT_TRIGGERS,
  REBUILD_BLOCK_FULL_TEXT,
} from "../src/main/database/vault/schema/block-full-text.ts";
import { createBlockFts } from "../src/main/database/vault/schema/create-vault-schema.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../src/main/database/vault/schema/vault-schema-version.ts";
import { addBlocks } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const OLD_VERSION = 31;
/**
 * Few rounds, as each one migrates the whole vault twice, once bare and once by the worker.
 */
const MIGRATIONS = 3;
const VAULT = "vault-1a";
const WORKER = join(import.meta.dirname, "../src/workers/vault-migration-worker.ts");

OTelLoggerFactory.setLogLevel("error");
console.info = () => {}; // Each step of building the old vault is reported there.
const folder = makeTemporaryFolder();
/**
 * Stays at the old version for the whole run. The migrations work on copies of it at the other
 * path.
 */
const original = join(folder, "original.db");
const vaultPath = join(folder, VAULT, `${VAULT}.db`);
try {
  mkdirSync(join(folder, VAULT));
  createOldVault();
  await compareMigrations();
} finally {
  rmSync(folder, { recursive: true });
}

function createOldVault(): void {
  const raw = new Database(original);
  // Filling goes faster without a journal and without waiting for the disk. A crash could ruin the
  // file, but it is built anew in each run.
  for (const setting of ["journal_mode = OFF", "synchronous = OFF"]) raw.pragma(setting);
  const vault = new QueryConnection(raw);
  buildEarlyVault(vault, OLD_VERSION);
  // With the triggers in place, each added block would also be written to the full-text index.
  // They go first, and the index is filled in one pass once the blocks are there.
  for (const trigger of BLOCK_FULL_TEXT_TRIGGERS) vault.run(`DROP TRIGGER ${trigger}`);
  addBlocks(vault, BLOCKS);
  createBlockFts(vault);
  vault.run(REBUILD_BLOCK_FULL_TEXT);
  // WAL mode is kept in the file itself, so each copy opens in it. Closing then leaves everything
  // in the one file that is copied.
  raw.pragma("journal_mode = WAL");
  raw.close();
}

async function compareMigrations(): Promise<void> {
  const statements = await recordStatements();
  const bareMs: number[] = [];
  const workerMs: number[] = [];
  let reports = 0;
  for (let round = 0; round < MIGRATIONS; round += 1) {
    // A migration changes the file, so the bare statements and the worker each start from a copy
    // of their own. Copying stays outside the timed work.
    takeFreshCopy();
    bareMs.push(await timeOf(async () => runBare(statements)));
    takeFreshCopy();
    // The assignment keeps the number of reports while the time is taken. The last round's number
    // is the one printed.
    workerMs.push(await timeOf(async () => (reports = await runWorker())));
  }
  report(`migration with ${reports} progress reports`, median(workerMs), median(bareMs), 1.2);
}

/** What the migrations have SQLite do, learned from an empty vault. */
async function recordStatements(): Promise<string[]> {
  const raw = new Database(":memory:");
  const vault = new QueryConnection(raw);
  buildEarlyVault(vault, OLD_VERSION);
  const statements: string[] = [];
  // Bound before the method is replaced below. The replacement would otherwise call itself without
  // end.
  const run = vault.run.bind(vault);
  vault.run = (query, ...parameters) => {
    // Statements with parameters still run here but are not recorded: their values belong to this
    // empty vault, and the bare run has nothing to bind.
    if (parameters.length === 0) statements.push(String(query));
    return run(query, ...parameters);
  };
  // Runs after the method is replaced, so the list holds the statements of the migrations and not
  // those that built the old vault.
  await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), VAULT);
  raw.close();
  return statements;
}

function takeFreshCopy(): void {
  // Files left by the round before belong to another state of the database, and SQLite could take
  // the log for that of the fresh copy.
  for (const ending of ["-wal", "-shm"]) rmSync(vaultPath + ending, { force: true });
  copyFileSync(original, vaultPath);
}

function runBare(statements: readonly string[]): void {
  const raw = new Database(vaultPath);
  raw.pragma("synchronous = NORMAL");
  // SQLite ignores this setting inside a transaction, so it comes before the recorded statements.
  raw.pragma("foreign_keys = OFF");
  for (const statement of statements) raw.exec(statement);
  // Closing is part of the timed work, as it brings what is still in the log into the database
  // file.
  raw.close();
}

async function runWorker(): Promise<number> {
  // The pool is started and closed within the timed work, so the start of the worker's thread
  // counts too.
  const pool = new ThreadPool<MigrationPipelinePayload, MigrationPipelineResult>({ filename: WORKER });
  const write = process.stderr.write;
  let reports = 0;
  process.stderr.write = (text: string | Uint8Array) => {
    // A text with two reports splits into three pieces, which counts as 2. Nothing is passed on to
    // the terminal meanwhile.
    reports += String(text).split("Migration progress").length - 1;
    return true;
  };
  // Shared by the plan and its batch: with a single batch, the totals of both are the same.
  const totals = { totalWeight: 1, requiresBackup: false };
  const batch = {
    ...totals,
    schemaType: "vault" as const,
    dbPath: vaultPath,
    dbName: "Vault",
    currentVersion: OLD_VERSION,
    targetVersion: CURRENT_VAULT_SCHEMA_VERSION,
  };
  // One migration for each version in between: from 31 to 34 there would be 3.
  const plan = { ...totals, totalMigrations: CURRENT_VAULT_SCHEMA_VERSION - OLD_VERSION, batches: [batch] };
  // A failed migration is told in the result. It is thrown below, so that it isn't timed as a
  // quick one.
  const { errors } = await pool.run({ pipelineId: "bench", appDataPath: folder, plan });
  await pool.close();
  // Put back after the pool has closed, so that its last reports are still counted, and before the
  // error is thrown, so that this can be seen.
  process.stderr.write = write;
  if (errors[0]) throw new Error(errors[0].message);
  return reports;
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  // The middle one of three rounds is index 1. Sorting makes a copy and leaves the given list as
  // it is.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

function report(name: string, ours: number, bare: number, limit: number): void {
  console.log(`${name}: ${ours.toFixed(1)} ms, bare ${bare.toFixed(1)} ms`);
  console.log(`ratio ${(ours / bare).toFixed(2)} (at most ${limit})`);
}
