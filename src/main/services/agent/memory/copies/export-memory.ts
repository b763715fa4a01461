/*
 * Writes all conversations of one agent to a JSON file and returns how many threads and messages
 * it holds. The conversations are read first, in one transaction, and the file is written once
 * that has ended.
 */
import { writeFile } from "node:fs/promises";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { replaceContent } from "../../../../filesystem/atomic/replace-content.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import { type AgentMemoryExport, MEMORY_EXPORT_VERSION } from "./agent-memory-export.ts";
import { inTransaction } from "./in-transaction.ts";
import { readConversations } from "./read-conversations.ts";

export type ExportedMemory = AgentMemoryExport["metadata"];

export async function exportMemory(
  connection: QueryConnection,
  memory: AgentMemory,
  path: string,
): Promise<ExportedMemory> {
  // Reading waits in between. The transaction keeps another connection's writes from showing up in
  // only some of the conversations.
  const threads = await inTransaction(connection, "read", () => readConversations(memory));
  // Repeated beside the threads, where earlier exports have it.
  const workingMemory = threads[0]?.workingMemory;
  const exported: AgentMemoryExport = {
    version: MEMORY_EXPORT_VERSION,
    exportedAt: Date.now(),
    sourceAgentId: memory.getResourceId(),
    threads,
    ...(workingMemory !== undefined && { workingMemory }),
    metadata: {
      threadCount: threads.length,
      messageCount: threads.reduce((count, { messages }) => count + messages.length, 0),
    },
  };
  await replaceContent(path, (temporary) => writeFile(temporary, JSON.stringify(exported)));
  return exported.metadata;
}
