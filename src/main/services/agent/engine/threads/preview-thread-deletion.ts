/*
 * Works out, before anything is deleted, which former versions belong to the given threads and
 * which of all these have copies. It only reads.
 */
import type { ThreadDeletionPreview } from "../../../../../../shared/agent/agent-threads.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { listCopiedThreads } from "../../memory/copies/list-copied-threads.ts";
import { listFormerVersions } from "../../memory/threads/list-former-versions.ts";

/** What can go along with conversations, and what stays of them all the same. */
export async function previewThreadDeletion(
  memory: QueryConnection,
  threadIds: readonly string[],
): Promise<ThreadDeletionPreview> {
  const formerIds = listFormerVersions(memory, threadIds);
  const copied = await listCopiedThreads(memory);
  // The former versions are checked along with the threads asked for, and come first.
  return { formerIds, copiedIds: [...formerIds, ...threadIds].filter((id) => copied.has(id)) };
}
