import { serialize } from "node:v8";
import Database from "better-sqlite3";
import { createBridgeCodec } from "../../../../../shared/bridge-codec.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type InterruptionCell, runInterruptibly } from "./interruption.ts";
import { VAULT_QUERIES, type VaultQueryName } from "./vault-queries.ts";

const BUSY_TIMEOUT_MS = 5000;
/** Holds the indexes of some million blocks. A smaller vault takes no more than its own size. */
const CACHE_KIB = 256 * 1024;

export interface VaultReadTask {
  readonly databasePath: string;
  readonly name: VaultQueryName;
  readonly request: unknown;
  /** Answer the result as a message to the window. */
  readonly isEncoded: boolean;
  /** Ends a long search before it is done. */
  readonly interruption?: InterruptionCell;
}

/**
 * An error would lose its fields on the way to the main part. A result that can't be sent, such as one nested too deep,
 * would never arrive, and the thread would wait for ever: so it is serialized here, where that is a failure like others.
 */
export type VaultReadOutcome =
  | { readonly result: Uint8Array }
  | { readonly failure: { readonly message: string; readonly fields: Readonly<Record<string, unknown>> } };

const { encode } = createBridgeCodec();

let connection: QueryConnection | undefined;

/** The thread keeps its connection until it ends. */
export function readVault({ databasePath, name, request, ...task }: VaultReadTask): VaultReadOutcome {
  try {
    connection ??= openForReading(databasePath);
    const db = connection;
    const query = VAULT_QUERIES[name] as (db: QueryConnection, request: unknown) => unknown;
    const read = db.raw.transaction(() => query(db, request));
    const result = runInterruptibly(task.interruption, read.deferred);
    return { result: task.isEncoded ? new TextEncoder().encode(encode(result)) : serialize(result) };
  } catch (error) {
    if (!(error instanceof Error)) throw error;
    return { failure: { message: error.message, fields: { ...error, name: error.name } } };
  }
}

function openForReading(databasePath: string): QueryConnection {
  const raw = new Database(databasePath, { readonly: true, timeout: BUSY_TIMEOUT_MS });
  raw.pragma(`cache_size = -${CACHE_KIB}`);
  raw.pragma("temp_store = MEMORY");
  return new QueryConnection(raw);
}
