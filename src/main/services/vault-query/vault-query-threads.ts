import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import type {
  VaultQueryAnswer,
  VaultQueryName,
  VaultQueryRequest,
} from "../data-grid/reader/vault-queries.ts";
import { type ReadOptions, VaultReaders } from "../data-grid/reader/vault-readers.ts";

/** Reads vaults for actions, in threads of their own: what an agent counts doesn't hold up the window. */
export class VaultQueryThreads {
  readonly #dbInfra: DatabaseInfrastructure;
  readonly #readers = new VaultReaders();
  readonly #stopListening: () => void;

  constructor(dbInfra: DatabaseInfrastructure) {
    this.#dbInfra = dbInfra;
    this.#stopListening = dbInfra.connectionManager.beforeClosing((path) => this.#readers.close(path));
  }

  /** Fails where the context may not read the vault, or has read too much. */
  async read<Name extends VaultQueryName>(
    context: ExecutionContext,
    vaultId: string,
    name: Name,
    request: VaultQueryRequest<Name>,
    options?: Pick<ReadOptions, "signal">,
  ): Promise<VaultQueryAnswer<Name>> {
    const { connectionManager, permissionChecker, quotaEnforcer } = this.#dbInfra;
    const database = vaultDatabaseNames(vaultId).blocks;
    if (!permissionChecker.hasDatabaseAccess(context, database)) {
      throw new Error(`Access denied to database: ${database}`);
    }
    quotaEnforcer.checkQuota(context);
    quotaEnforcer.trackQuery(context, database, "read", 0);
    return this.#readers.read(connectionManager.getDatabasePath(database), name, request, options);
  }

  async shutdown(): Promise<void> {
    this.#stopListening();
    await this.#readers.shutdown();
  }
}
