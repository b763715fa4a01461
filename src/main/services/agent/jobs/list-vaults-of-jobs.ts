import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";

/** What names its vault instead of a conversation, as programs outside leave it. Answers go with their questions. */
export const RECORDS_OF_VAULTS = `
  SELECT 'hitl_requests' AS "table", id, metadata ->> '$.vaultId' AS vaultId FROM hitl_requests
  UNION ALL SELECT 'assistant_jobs', id, metadata ->> '$.context.vaultId' FROM assistant_jobs
  WHERE status IN ('completed', 'failed', 'cancelled')`;

/** The vaults about which people were asked something, or on which was worked. The store need not exist. */
export async function listVaultsOfJobs(path: string): Promise<string[]> {
  if (!existsSync(path)) return [];
  const database = new Database(path, { readonly: true });
  try {
    const sql = `SELECT DISTINCT vaultId FROM (${RECORDS_OF_VAULTS}) WHERE vaultId <> ''`;
    const rows = await readInThread<{ vaultId: string }>(new QueryConnection(database), sql);
    return rows.map(({ vaultId }) => vaultId);
  } finally {
    database.close();
  }
}
