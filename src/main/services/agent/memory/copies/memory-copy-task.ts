/*
 * Carries out the copying work that a worker thread is given: export, import, snapshots and what
 * is asked of them. Each task opens its own connection from the path, builds the stores and the
 * agent's memory on it, lets perform choose the function by the kind of work, and closes the
 * connection at the end.
 */
import Database from "better-sqlite3";
import { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../../database/connection/set-up-connection.ts";
import { AgentMemory } from "../conversations/agent-memory.ts";
import { openMemoryStores } from "../open-memory-stores.ts";
import { type ExportedMemory, exportMemory } from "./export-memory.ts";
import { type ImportedMemory, importMemory, type MemoryImportOptions } from "./import-memory.ts";
import type { MemorySnapshot } from "./memory-snapshot.ts";
import {
  createSnapshot,
  deleteSnapshot,
  forgetVaultInSnapshots,
  listThreadsInSnapshots,
  type RestoredMemory,
  restoreSnapshot,
} from "./snapshot-memory.ts";

/**
 * The keys are the kinds of MemoryCopyWork: copyInThread looks up its result type by them, so a
 * new kind needs an entry in both and a case in perform.
 */
export interface MemoryCopyResults {
  readonly export: ExportedMemory;
  readonly import: ImportedMemory;
  readonly snapshot: MemorySnapshot;
  readonly restore: RestoredMemory;
  readonly "delete-snapshot": undefined;
  readonly "forget-vault": ReturnType<typeof forgetVaultInSnapshots>;
  readonly "list-threads": string[];
}

export type MemoryCopyWork =
  | { readonly kind: "export"; readonly path: string }
  | {
      readonly kind: "import";
      readonly path: string;
      readonly options?: MemoryImportOptions | undefined;
      readonly vaultIds: readonly string[];
    }
  | { readonly kind: "snapshot"; readonly name: string }
  | { readonly kind: "restore"; readonly snapshotId: string }
  | { readonly kind: "delete-snapshot"; readonly snapshotId: string }
  | { readonly kind: "forget-vault"; readonly vaultId: string }
  | { readonly kind: "list-threads" };

/**
 * Crosses into another thread, so it holds plain data only.
 */
export interface MemoryCopyTask {
  readonly databasePath: string;
  readonly agentId: string;
  readonly work: MemoryCopyWork;
}

// Whoever writes meanwhile is done soon.
const BUSY_TIMEOUT_MS = 30_000;

/** Belongs in a thread: it takes the longer the more conversations the agent has. */
export async function runMemoryCopyTask({
  databasePath,
  agentId,
  work,
}: MemoryCopyTask): Promise<MemoryCopyResults[MemoryCopyWork["kind"]]> {
  // Otherwise a wrong path would create an empty database.
  const raw = new Database(databasePath, { fileMustExist: true });
  try {
    setUpConnection(raw, BUSY_TIMEOUT_MS);
    const connection = new QueryConnection(raw);
    // Without await here, the connection would be closed while the work is still going on. The
    // empty configuration names no number of last messages, so recall sets no limit unless asked
    // to.
    return await perform(work, connection, new AgentMemory(agentId, {}, openMemoryStores(connection)));
  } finally {
    raw.close();
  }
}

async function perform(
  work: MemoryCopyWork,
  connection: QueryConnection,
  memory: AgentMemory,
): Promise<MemoryCopyResults[MemoryCopyWork["kind"]]> {
  switch (work.kind) {
    case "export":
      return exportMemory(connection, memory, work.path);
    case "import":
      return importMemory(connection, memory, work.path, work.vaultIds, work.options);
    case "snapshot":
      return createSnapshot(connection, memory, work.name);
    case "restore":
      return restoreSnapshot(connection, memory, work.snapshotId);
    case "delete-snapshot":
      await deleteSnapshot(connection, work.snapshotId);
      return undefined;
    case "forget-vault":
      // The agent counts here, whereas "list-threads" looks at the snapshots of all agents and
      // does without an id.
      return forgetVaultInSnapshots(connection, memory.getResourceId(), work.vaultId);
    case "list-threads":
      return listThreadsInSnapshots(connection);
  }
}
