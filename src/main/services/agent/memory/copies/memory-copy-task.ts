import Database from "better-sqlite3";
import { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../../database/connection/set-up-connection.ts";
import { AgentMemory } from "../conversations/agent-memory.ts";
import { openMemoryStores } from "../open-memory-stores.ts";
import { type ExportedMemory, exportMemory } from "./export-memory.ts";
import { type ImportedMemory, importMemory, type MemoryImportOptions } from "./import-memory.ts";
import type { MemorySnapshot } from "./memory-snapshot.ts";
import { createSnapshot, type RestoredMemory, restoreSnapshot } from "./snapshot-memory.ts";

export interface MemoryCopyResults {
  readonly export: ExportedMemory;
  readonly import: ImportedMemory;
  readonly snapshot: MemorySnapshot;
  readonly restore: RestoredMemory;
}

export type MemoryCopyTask = { readonly databasePath: string; readonly agentId: string } & (
  | { readonly kind: "export"; readonly path: string }
  | {
      readonly kind: "import";
      readonly path: string;
      readonly options?: MemoryImportOptions | undefined;
      readonly vaultIds: readonly string[];
    }
  | { readonly kind: "snapshot"; readonly name: string }
  | { readonly kind: "restore"; readonly snapshotId: string; readonly vaultIds: readonly string[] }
);

// Whoever writes meanwhile is done soon.
const BUSY_TIMEOUT_MS = 30_000;

/**
 * Does all of the task or nothing. The transaction is open while it waits, so nobody else may use the connection, and
 * the work belongs in a thread: it takes as long as the agent has conversations.
 */
export async function runMemoryCopyTask(
  task: MemoryCopyTask,
): Promise<MemoryCopyResults[MemoryCopyTask["kind"]]> {
  const raw = new Database(task.databasePath, { fileMustExist: true });
  try {
    setUpConnection(raw, BUSY_TIMEOUT_MS);
    raw.exec("BEGIN IMMEDIATE");
    const result = await perform(task, new QueryConnection(raw));
    raw.exec("success" in result && !result.success ? "ROLLBACK" : "COMMIT");
    return result;
  } finally {
    // What was not committed is undone.
    raw.close();
  }
}

function perform(
  task: MemoryCopyTask,
  connection: QueryConnection,
): Promise<MemoryCopyResults[MemoryCopyTask["kind"]]> {
  const memory = new AgentMemory(task.agentId, {}, openMemoryStores(connection));
  switch (task.kind) {
    case "export":
      return exportMemory(memory, task.path);
    case "import":
      return importMemory(memory, task.path, task.vaultIds, task.options);
    case "snapshot":
      return createSnapshot(connection, memory, task.name);
    case "restore":
      return restoreSnapshot(connection, memory, task.snapshotId, task.vaultIds);
  }
}
