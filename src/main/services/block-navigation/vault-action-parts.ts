import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import type { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";

/** What an action that reads a vault works with. */
export interface VaultActionParts {
  readonly dbInfra: DatabaseInfrastructure;
  readonly contextService: {
    getActiveUserContext(preferredVaultId?: string): Promise<ExecutionContext | undefined>;
  };
  readonly threads: Pick<VaultQueryThreads, "read">;
}
