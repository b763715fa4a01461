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

/** Belongs in a thread: it takes the longer the more conversations the agent has. */
export async function runMemoryCopyTask(
  task: MemoryCopyTask,
): Promise<MemoryCopyResults[MemoryCopyTask["kind"]]> {
  const raw = new Database(task.databasePath, { fileMustExist: true });
  try {
    setUpConnection(raw, BUSY_TIMEOUT_MS);
    return await perform(task, new QueryConnection(raw));
  } finally {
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
      return exportMemory(connection, memory, task.path);
    case "import":
      return importMemory(connection, memory, task.path, task.vaultIds, task.options);
    case "snapshot":
      return createSnapshot(connection, memory, task.name);
    case "restore":
      return restoreSnapshot(connection, memory, task.snapshotId, task.vaultIds);
  }
}
