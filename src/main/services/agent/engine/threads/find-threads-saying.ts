import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";

const SAYING = "SELECT DISTINCT thread_id AS id FROM agent_messages WHERE content LIKE ? ESCAPE '\\'";

/** The conversations in which somebody said this, wherever they belong. */
export async function findThreadsSaying(memory: QueryConnection, text: string): Promise<string[]> {
  // Messages are kept as JSON text.
  const stored = JSON.stringify(text).slice(1, -1);
  const pattern = `%${stored.replace(/[\\%_]/g, "\\$&")}%`;
  return (await readInThread<{ id: string }>(memory, SAYING, pattern)).map(({ id }) => id);
}
