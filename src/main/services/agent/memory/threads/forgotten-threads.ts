import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

/** A conversation that was deleted or cleared. What its runs have left behind until then is to go. */
export interface ForgottenThread {
  readonly threadId: string;
  /** In milliseconds since the epoch. A cleared conversation can go on afterwards. */
  readonly forgottenAt: number;
  /** Its runs, as far as they are known. */
  readonly runIds: readonly string[];
}

/** Belongs into the transaction that deletes what was said. */
export function noteForgotten(connection: QueryConnection, threadId: string): void {
  connection.run(
    `INSERT INTO forgotten_threads (thread_id, forgotten_at) VALUES (?, ?)
     ON CONFLICT (thread_id) DO UPDATE SET forgotten_at = excluded.forgotten_at`,
    threadId,
    Date.now(),
  );
}

/** One that was cleared stays, put away and empty. */
export function isRemembered(connection: QueryConnection, threadId: string): boolean {
  const sql = `
    SELECT 1 FROM agent_threads AS thread WHERE id = ?
      AND (status <> 'archived' OR EXISTS (SELECT 1 FROM agent_messages WHERE thread_id = thread.id))`;
  return connection.get(sql, threadId) !== undefined;
}

/** The latest first. */
export function listForgotten(connection: QueryConnection): ForgottenThread[] {
  return connection
    .all<Omit<ForgottenThread, "runIds"> & { readonly runIds: string }>(
      `SELECT thread_id AS threadId, forgotten_at AS forgottenAt, run_ids AS runIds FROM forgotten_threads
       ORDER BY forgotten_at DESC, rowid`,
    )
    .map((row) => ({ ...row, runIds: JSON.parse(row.runIds) }));
}

/** The records from which the runs are known go with the rest. */
export function noteRuns(connection: QueryConnection, { threadId, runIds }: ForgottenThread): void {
  const sql = "UPDATE forgotten_threads SET run_ids = ? WHERE thread_id = ?";
  connection.run(sql, JSON.stringify(runIds), threadId);
}

/** Once nothing is left. Whoever has cleared the conversation again meanwhile keeps its note. */
export function strikeForgotten(
  connection: QueryConnection,
  { threadId, forgottenAt }: ForgottenThread,
): void {
  const sql = "DELETE FROM forgotten_threads WHERE thread_id = ? AND forgotten_at = ?";
  connection.run(sql, threadId, forgottenAt);
}
