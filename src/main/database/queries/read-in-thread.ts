import type { RawBuilder } from "kysely";
import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { ReadOnlyQuery } from "./read-only-query.ts";

const WORKER = locateWorkerScript("read-only-query-worker.ts");
const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 60_000;

let threads: Piscina<ReadOnlyQuery, unknown[]> | undefined;

/**
 * Reads what the database has stored without holding up the main thread, for queries that take the longer the more
 * there is. Idle threads end by themselves.
 */
export async function readInThread<Row>(
  connection: QueryConnection,
  query: string | RawBuilder<Row>,
  ...values: readonly unknown[]
): Promise<Row[]> {
  threads ??= startThreads();
  const { sql, parameters } =
    typeof query === "string" ? { sql: query, parameters: values } : query.compile(connection.compose);
  const rows = await threads.run(
    { databasePath: connection.raw.name, sql, parameters },
    { filename: WORKER },
  );
  return rows as Row[];
}

function startThreads(): Piscina<ReadOnlyQuery, unknown[]> {
  const pool = new Piscina({ maxThreads: MAX_THREADS, minThreads: 0, idleTimeout: IDLE_TIMEOUT_MS });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.database.queries").error("An idle query thread failed", { error });
  });
  return pool;
}
