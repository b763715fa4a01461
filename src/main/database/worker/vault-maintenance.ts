import { z } from "zod";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { WorkerDbClient } from "./worker-db-client.ts";

const CheckpointParams = z.object({
  mode: z.enum(["PASSIVE", "FULL", "RESTART", "TRUNCATE"]).default("PASSIVE"),
});
const CompactionParams = z.union([
  z.object({ fullVacuum: z.literal(true) }),
  z.object({ incrementalPages: z.int().positive() }),
]);

const AUTO_VACUUM_OFF = 0;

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
  const { mode } = CheckpointParams.parse(params);
  const { rows } = await client.execute(`PRAGMA wal_checkpoint(${mode})`);
  const { busy, log, checkpointed } = rows[0] as Record<"busy" | "log" | "checkpointed", number>;
  const result = { busy: busy !== 0, walPages: log, checkpointedPages: checkpointed };
  if (result.busy)
    logger.warn("WAL checkpoint left pages in the log: the database is in use", { mode, ...result });
  return result;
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
  const pagesBefore = pragma(client, "page_count");
  // It frees one page per step, and only `exec` takes every step.
  client.raw.exec(`PRAGMA incremental_vacuum(${compaction.incrementalPages})`);
  return { incrementalReclaimed: pragma(client, "page_count") < pagesBefore };
}

/** Makes searches fast again after many changes. */
export async function optimizeDatabase(client: WorkerDbClient): Promise<{ optimized: true }> {
  await client.execute("INSERT INTO fts_block(fts_block) VALUES ('optimize')");
  await client.execute("PRAGMA optimize");
  return { optimized: true };
}

async function rebuild(client: WorkerDbClient): Promise<void> {
  // The mode changes only with a rebuild, and lets later compactions do without one.
  if (pragma(client, "auto_vacuum") === AUTO_VACUUM_OFF)
    await client.execute("PRAGMA auto_vacuum = INCREMENTAL");
  await client.execute("VACUUM");
}

function pragma(client: WorkerDbClient, name: "auto_vacuum" | "page_count"): number {
  return client.raw.pragma(name, { simple: true }) as number;
}
