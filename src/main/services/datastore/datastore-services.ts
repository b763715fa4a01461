import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContextService } from "../../database/context/execution-context-service.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import type { VaultService } from "../../filesystem/vaults/vault-service.ts";
import type { VectorInfrastructure } from "../vectors/vector-infrastructure.ts";

/** What the work on datastores stands on. What is missing at the start stays missing. */
export interface DatastoreServices {
  readonly vaultService: VaultService;
  readonly logger: NamedLogger;
  readonly contextService?: ExecutionContextService;
  readonly dbInfra?: DatabaseInfrastructure;
  readonly vectorInfra?: VectorInfrastructure;
}
