import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { stripVaultPrefix, toVaultId } from "../../database/vault-names.ts";
import type { RunningInboxTask } from "./inbox-imports.ts";

const RUNNING = `
  SELECT correlation, summary, vault_id FROM operations
  WHERE status = 'running' AND type = 'inbox.run' AND (vault_id IS NULL OR vault_id IN (?, ?))`;

/** The inbox's tasks that the history says to run in a vault, and those of earlier versions, which name none. */
export function listRunningTasks(history: QueryConnection, vaultId: string): RunningInboxTask[] {
  return history.all<RunningInboxTask>(RUNNING, toVaultId(vaultId), stripVaultPrefix(vaultId));
}
