/*
 * Runs one piece of copying work in a worker thread of its own and hands back the result that
 * belongs to its kind.
 */
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../../core/workers/thread-pool.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import type { MemoryCopyResults, MemoryCopyTask, MemoryCopyWork } from "./memory-copy-task.ts";

const WORKER = locateWorkerScript("memory-copy-worker.ts");

export async function copyInThread<Work extends MemoryCopyWork>(
  connection: QueryConnection,
  memory: Pick<AgentMemory, "getResourceId">,
  work: Work,
): Promise<MemoryCopyResults[Work["kind"]]> {
  const thread = new ThreadPool<MemoryCopyTask, MemoryCopyResults[Work["kind"]]>({ filename: WORKER });
  try {
    // A connection can't be passed to another thread, so the worker gets the path of the database
    // and opens its own.
    return await thread.run({ databasePath: connection.raw.name, agentId: memory.getResourceId(), work });
  } finally {
    // Runs after a failure too, so that no thread outlives its work.
    await thread.destroy();
  }
}
