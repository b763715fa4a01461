import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

/** To read copies of many years takes seconds, and each deletion asks for this several times. */
let latest: { readonly copies: string; readonly threadIds: ReadonlySet<string> } | undefined;

/** The conversations that any agent's copies hold: they can come back, deleted or not. */
export async function listCopiedThreads(memory: QueryConnection): Promise<ReadonlySet<string>> {
  // What was said in a deleted vault is taken out of them.
  const copies = JSON.stringify(memory.all("SELECT id, thread_count FROM memory_snapshots ORDER BY id"));
  if (copies === "[]") return new Set();
  if (latest?.copies !== copies) {
    const { copyInThread } = await import("./copy-in-thread.ts");
    const anyAgent = { getResourceId: () => "" };
    const threadIds = new Set(await copyInThread(memory, anyAgent, { kind: "list-threads" }));
    latest = { copies, threadIds };
  }
  return latest.threadIds;
}
