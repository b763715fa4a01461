import type { RawBuilder } from "kysely";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { ReadOnlyQuery } from "./read-only-query.ts";

const WORKER = locateWorkerScript("read-only-query-worker.ts");
const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 60_000;

let threads: ThreadPool<ReadOnlyQuery, unknown[]> | undefined;

/**
 * Reads what the database has stored without holding up the main thread, for queries that take the longer the more
 * there is. Idle threads end by themselves.
 */
export async function readInThread<Row>(
  connection: QueryConnection,
  query: string | RawBuilder<Row>,
  ...values: readonly unknown[]
): Promise<Row[]> {
  threads ??= new ThreadPool({ filename: WORKER, maxThreads: MAX_THREADS, idleTimeout: IDLE_TIMEOUT_MS });
  const { sql, parameters } =
    typeof query === "string" ? { sql: query, parameters: values } : query.compile(connection.compose);
  const rows = await threads.run({ databasePath: connection.raw.name, sql, parameters });
  return rows as Row[];
}
