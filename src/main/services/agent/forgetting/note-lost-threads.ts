import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { listCopiedThreads } from "../memory/copies/list-copied-threads.ts";
import { noteForgotten } from "../memory/threads/forgotten-threads.ts";

const WITHOUT_CONVERSATION = `
  SELECT DISTINCT thread_id AS id FROM agent_runs AS run
  WHERE thread_id <> '' AND EXISTS (SELECT 1 FROM agent_steps WHERE run_id = run.run_id)
    AND NOT EXISTS (SELECT 1 FROM agent_threads WHERE id = run.thread_id)
    AND NOT EXISTS (SELECT 1 FROM forgotten_threads WHERE thread_id = run.thread_id)`;

/**
 * Conversations that were replaced by an earlier state can come back, with the steps of their runs, as long as another
 * state holds them. Once that is deleted, they are forgotten like all others.
 */
export async function noteLostThreads(memory: QueryConnection): Promise<void> {
  const replaced = memory.all<{ id: string }>(WITHOUT_CONVERSATION);
  if (replaced.length === 0) return;
  const kept = await listCopiedThreads(memory);
  await writeWithoutStalling(
    () => memory,
    (connection) => {
      for (const { id } of replaced) if (!kept.has(id)) noteForgotten(connection, id);
    },
  );
}
