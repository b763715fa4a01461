import type Database from "better-sqlite3";
import type { ExecutionContext } from "./context/execution-context.ts";
import { DatabaseAPI } from "./database-api.ts";
import type { DatabaseInfrastructure } from "./database-infrastructure.ts";

/** The vault's database for whoever acts in this context. Fails where the context may not open it. */
export function resolveVaultDb(
  vaultId: string,
  context: ExecutionContext,
  infrastructure: DatabaseInfrastructure,
): Database.Database {
  return new DatabaseAPI(context, infrastructure).vaultRaw(vaultId);
}
