import type Database from "better-sqlite3";

/** Empty where there is no such conversation. */
export function queryThreadTitle(db: Database.Database, threadId: string): string {
  const select = db.prepare<string, string>("SELECT title FROM agent_threads WHERE id = ?").pluck();
  return select.get(threadId) ?? "";
}

export function queryMessageCount(db: Database.Database, threadId: string): number {
  const select = db
    .prepare<string, number>("SELECT count(*) FROM agent_messages WHERE thread_id = ?")
    .pluck();
  return select.get(threadId)!;
}
