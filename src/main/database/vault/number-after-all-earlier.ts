import type { QueryConnection } from "../connection/query-connection.ts";

// Conversations, agents and schedules name rows of these in databases of their own.
const TABLES_NAMED_ELSEWHERE = [
  "datasource",
  "datastore",
  "block",
  "tag",
  "project",
  "vault_collection",
] as const;

/**
 * For a database that takes the place of a lost one: what is named by an old number elsewhere must be gone, never
 * something else. A row a second is more than any vault ever had, so the time is above all numbers so far.
 */
export function numberAfterAllEarlier(vault: QueryConnection, now = Date.now()): void {
  for (const table of TABLES_NAMED_ELSEWHERE) {
    vault.run("DELETE FROM sqlite_sequence WHERE name = ?", table);
    vault.run(
      "INSERT INTO sqlite_sequence (name, seq) VALUES (?, CAST(? AS INTEGER))",
      table,
      Math.floor(now / 1000),
    );
  }
}
