import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { withBusyTimeout } from "../with-busy-timeout.ts";
import type { WorkerDbClient } from "./worker-db-client.ts";

const CheckpointParams = z.object({
  mode: z.enum(["PASSIVE", "FULL", "RESTART", "TRUNCATE"]).default("PASSIVE"),
  /** Has this thread be the first to write into the emptied log, for which it waits for the disk. */
  beginsNextLog: z.boolean().default(false),
});
const CompactionParams = z.union([
  z.object({ fullVacuum: z.literal(true) }),
  z.object({ incrementalPages: z.int().positive() }),
]);

const AUTO_VACUUM_OFF = 0;
/** How long others may be kept from writing while nothing is done but wait for readers. */
const LONGEST_LOCK_MS = 20;
const CUT_ATTEMPTS = 25;
const CUT_AGAIN_AFTER_MS = 200;
const MAX_FOLDS = 10;
/** Others can write between the steps of long work. */
const VACUUM_STEP_PAGES = 1000;
const MERGE_STEP_PAGES = 500;
const STEP_PAUSE_MS = 10;

export interface CheckpointResult {
  /** Whether others still used the log, so that part of it had to stay. */
  readonly busy: boolean;
  readonly walPages: number;
  readonly checkpointedPages: number;
}

/** Moves what was written lately from the write-ahead log into the database file. */
export async function walCheckpoint(
  client: WorkerDbClient,
  params: unknown,
  logger: NamedLogger,
): Promise<CheckpointResult> {
  const { mode, beginsNextLog } = CheckpointParams.parse(params);
  const { busy, log, checkpointed } =
    mode === "TRUNCATE" ? await cutLogOff(client) : checkpoint(client, mode);
  const result = { busy: busy !== 0, walPages: log, checkpointedPages: checkpointed };
  if (beginsNextLog) beginNextLog(client);
  if (result.busy)
    logger.warn("WAL checkpoint left pages in the log: the database is in use", { mode, ...result });
  return result;
}

type Checkpoint = Record<"busy" | "log" | "checkpointed", number>;

function checkpoint({ raw }: WorkerDbClient, mode: string): Checkpoint {
  return (raw.pragma(`wal_checkpoint(${mode})`) as [Checkpoint])[0];
}

/** Nobody can write while the log is cut off: so nothing else is left to do by then, and no reader is waited for long. */
async function cutLogOff(client: WorkerDbClient): Promise<Checkpoint> {
  for (let attempts = 1; ; attempts += 1) {
    foldLog(client);
    const cut = withBusyTimeout(client.raw, LONGEST_LOCK_MS, () => checkpoint(client, "TRUNCATE"));
    if (cut.busy === 0 || attempts === CUT_ATTEMPTS) return cut;
    await sleep(CUT_AGAIN_AFTER_MS);
  }
}

/** Moves the log into the file, also what others write meanwhile: that is less each time. */
function foldLog(client: WorkerDbClient): void {
  let pages = -1;
  for (let folds = 0; folds < MAX_FOLDS; folds += 1) {
    const { log } = checkpoint(client, "PASSIVE");
    if (log === pages) return;
    pages = log;
  }
}

/** On a busy disk it takes seconds, in which the window would stand still if its thread came first. */
function beginNextLog(client: WorkerDbClient): void {
  foldLog(client);
  const { raw } = client;
  // The smallest change that there is: the version stays what it was.
  raw.transaction(() => raw.pragma(`user_version = ${pragma(client, "user_version")}`)).immediate();
}

/** Gives free pages back to the file system: some of them, or all by rebuilding the file. */
export async function compactDatabase(
  client: WorkerDbClient,
  params: unknown,
  logger: NamedLogger,
): Promise<{ vacuumed: true } | { incrementalReclaimed: boolean }> {
  const compaction = CompactionParams.parse(params);
  if ("fullVacuum" in compaction) {
    await rebuild(client);
    // Until then the rebuilt pages lie in the log and the file keeps its old size.
    await walCheckpoint(client, { mode: "TRUNCATE" }, logger);
    return { vacuumed: true };
  }
  return { incrementalReclaimed: await freePages(client, compaction.incrementalPages) };
}

/** Makes searches fast again after many changes. */
export async function optimizeDatabase(client: WorkerDbClient): Promise<{ optimized: true }> {
  await mergeTextIndex(client);
  await client.execute("PRAGMA optimize");
  return { optimized: true };
}

/** Answers whether there were any. */
async function freePages(client: WorkerDbClient, maxPages: number): Promise<boolean> {
  const pagesBefore = pragma(client, "page_count");
  let pagesLeft = maxPages;
  while (pagesLeft > 0) {
    const pages = pragma(client, "page_count");
    // It frees one page per step, and only `exec` takes every step.
    client.raw.exec(`PRAGMA incremental_vacuum(${Math.min(pagesLeft, VACUUM_STEP_PAGES)})`);
    if (pragma(client, "page_count") >= pages) break;
    pagesLeft -= VACUUM_STEP_PAGES;
    await sleep(STEP_PAUSE_MS);
  }
  return pragma(client, "page_count") < pagesBefore;
}

/**
 * Joins parts of the text index where many of a size have come together. Nothing happens when little was changed. Large
 * parts stay as they are: to join them all would take as long as to write the index anew, and nobody could write.
 */
async function mergeTextIndex({ raw }: WorkerDbClient): Promise<void> {
  const merge = raw.prepare("INSERT INTO fts_block(fts_block, rank) VALUES ('merge', ?)");
  const countChanges = raw.prepare<[], number>("SELECT total_changes()").pluck();
  while (true) {
    const changes = countChanges.get()!;
    merge.run(MERGE_STEP_PAGES);
    // The statement itself counts as one.
    if (countChanges.get()! - changes < 2) return;
    await sleep(STEP_PAUSE_MS);
  }
}

async function rebuild(client: WorkerDbClient): Promise<void> {
  // The mode changes only with a rebuild, and lets later compactions do without one.
  if (pragma(client, "auto_vacuum") === AUTO_VACUUM_OFF)
    await client.execute("PRAGMA auto_vacuum = INCREMENTAL");
  await client.execute("VACUUM");
}

function pragma(client: WorkerDbClient, name: "auto_vacuum" | "page_count" | "user_version"): number {
  return client.raw.pragma(name, { simple: true }) as number;
}
