import { readFile } from "node:fs/promises";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import {
  type AgentMemoryExport,
  AgentMemoryExportSchema,
  AgentMemoryExportThreadSchema,
} from "./agent-memory-export.ts";
import { putBackConversation } from "./put-back-conversation.ts";

export interface MemoryImportOptions {
  /** "replace" deletes what the agent remembers now. */
  readonly mergeStrategy?: "append" | "replace";
  readonly includeThreads?: boolean;
  readonly includeWorkingMemory?: boolean;
}

export interface ImportedMemory {
  readonly success: boolean;
  readonly threadsImported: number;
  readonly errors?: readonly string[];
}

/** Belongs into a transaction, which must not stand unless it succeeds. */
export async function importMemory(
  memory: AgentMemory,
  path: string,
  vaultIds: readonly string[],
  { mergeStrategy = "append", includeThreads = true, includeWorkingMemory = true }: MemoryImportOptions = {},
): Promise<ImportedMemory> {
  const exported = AgentMemoryExportSchema.parse(JSON.parse(await readFile(path, "utf8")));
  if (includeThreads && mergeStrategy === "replace") {
    for (const { id } of await memory.threads.list()) await memory.threads.delete(id);
  }
  const errors: string[] = [];
  const threads = includeThreads ? withOwnWorkingMemory(exported) : [];
  for (const thread of threads) {
    try {
      const conversation = AgentMemoryExportThreadSchema.parse(thread);
      const { workingMemory, ...rest } = conversation;
      await putBackConversation(memory, includeWorkingMemory ? conversation : rest, vaultIds);
    } catch (error) {
      errors.push(`Failed to import thread "${thread.title || thread.id}": ${messageOf(error)}`);
    }
  }
  if (errors.length > 0) return { success: false, threadsImported: 0, errors };
  return { success: true, threadsImported: threads.length };
}

/** Earlier exports name only that of the first conversation, beside the conversations. */
function withOwnWorkingMemory({ threads, workingMemory }: AgentMemoryExport): AgentMemoryExport["threads"] {
  const [first, ...others] = threads;
  const isEarlier = first && threads.every((thread) => thread.workingMemory === undefined);
  return isEarlier && workingMemory !== undefined ? [{ ...first, workingMemory }, ...others] : threads;
}
