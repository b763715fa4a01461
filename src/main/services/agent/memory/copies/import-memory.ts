/*
 * Brings the conversations of an exported file back into an agent's memory. The file is parsed and
 * each thread checked before the database is touched; then deleting and putting back share one
 * write transaction, so a failure at any thread undoes the others. Failures come back as errors in
 * the result instead of being thrown.
 */
import { readFile } from "node:fs/promises";
import { z } from "zod";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentMemory } from "../conversations/agent-memory.ts";
import {
  type AgentMemoryExport,
  AgentMemoryExportSchema,
  type AgentMemoryExportThread,
  AgentMemoryExportThreadSchema,
} from "./agent-memory-export.ts";
import { inTransaction } from "./in-transaction.ts";
import { putBackConversation } from "./put-back-conversation.ts";

export interface MemoryImportOptions {
  /** "replace" deletes what the agent remembers now. */
  readonly mergeStrategy?: "append" | "replace";
  /**
   * Without threads nothing is imported, not even working memory, and "replace" deletes nothing.
   */
  readonly includeThreads?: boolean;
  readonly includeWorkingMemory?: boolean;
}

export interface ImportedMemory {
  readonly success: boolean;
  readonly threadsImported: number;
  readonly errors?: readonly string[];
}

/**
 * Takes all conversations of the file, or none. Those of a vault that this computer doesn't have belong to every vault.
 */
export async function importMemory(
  connection: QueryConnection,
  memory: AgentMemory,
  path: string,
  vaultIds: readonly string[],
  { mergeStrategy = "append", includeThreads = true, includeWorkingMemory = true }: MemoryImportOptions = {},
): Promise<ImportedMemory> {
  try {
    const exported = AgentMemoryExportSchema.parse(JSON.parse(await readFile(path, "utf8")));
    const { conversations, errors } = readThreads(includeThreads ? withOwnWorkingMemory(exported) : []);
    // One faulty thread is enough to turn down the file, but the errors name all faulty ones.
    if (errors.length > 0) return { success: false, threadsImported: 0, errors };
    await inTransaction(connection, "write", async () => {
      if (includeThreads && mergeStrategy === "replace") {
        for (const { id } of await memory.threads.list()) {
          // The error has to leave the callback, as inTransaction rolls back only when the work
          // throws.
          await orFail(`Failed to delete thread ${id}`, memory.threads.delete(id));
        }
      }
      // Working memory is taken out here and put back below only if it is wanted.
      for (const { workingMemory, ...conversation } of conversations) {
        // With vaults "a" and "b" here, a conversation of "c" gets the empty id.
        const vaultId = vaultIds.includes(conversation.vaultId) ? conversation.vaultId : "";
        const here = { ...conversation, vaultId, ...(includeWorkingMemory && { workingMemory }) };
        await orFail(describeFailure(conversation), putBackConversation(memory, here));
      }
    });
    return { success: true, threadsImported: conversations.length };
  } catch (error) {
    return { success: false, threadsImported: 0, errors: [describe(error)] };
  }
}

/**
 * Collects errors instead of stopping at the first, so that a single attempt shows everything that
 * is wrong with the file.
 */
function readThreads(threads: AgentMemoryExport["threads"]) {
  const conversations: AgentMemoryExportThread[] = [];
  const errors: string[] = [];
  for (const thread of threads) {
    const { data, error } = AgentMemoryExportThreadSchema.safeParse(thread);
    if (data) conversations.push(data);
    else errors.push(`${describeFailure(thread)}: ${z.prettifyError(error)}`);
  }
  return { conversations, errors };
}

/**
 * Falls back to the id where the title is missing or empty.
 */
function describeFailure({ title, id }: AgentMemoryExport["threads"][number]): string {
  return `Failed to import thread "${title || id}"`;
}

/**
 * Adds which thread failed to the message and keeps the first error as its cause.
 */
async function orFail(failure: string, work: Promise<void>): Promise<void> {
  try {
    await work;
  } catch (error) {
    throw new Error(`${failure}: ${messageOf(error)}`, { cause: error });
  }
}

function describe(error: unknown): string {
  return error instanceof z.ZodError ? z.prettifyError(error) : messageOf(error);
}

/** Earlier exports name only that of the first conversation, beside the conversations. */
function withOwnWorkingMemory({ threads, workingMemory }: AgentMemoryExport): AgentMemoryExport["threads"] {
  const [first, ...others] = threads;
  // A single thread with working memory of its own marks a newer export, and the value beside the
  // threads is then ignored. If neither of two threads has any, the first gets that value and the
  // second stays without.
  const isEarlier = first && threads.every((thread) => thread.workingMemory === undefined);
  return isEarlier && workingMemory !== undefined ? [{ ...first, workingMemory }, ...others] : threads;
}
