import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

/** The conversations that any agent's copies hold: they can come back, deleted or not. */
export async function listCopiedThreads(memory: QueryConnection): Promise<ReadonlySet<string>> {
  if (!memory.get("SELECT 1 FROM memory_snapshots LIMIT 1")) return new Set();
  const { copyInThread } = await import("./copy-in-thread.ts");
  const anyAgent = { getResourceId: () => "" };
  return new Set(await copyInThread(memory, anyAgent, { kind: "list-threads" }));
}
