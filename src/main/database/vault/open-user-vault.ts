import { existsSync } from "node:fs";
import type { UtilityOperation, UtilityResult } from "../../../workers/utility-worker.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { ExecutionContext } from "../context/execution-context.ts";
import type { VaultRecord } from "../context/execution-context-state.ts";
import { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import { stripVaultPrefix, toVaultId, vaultDatabaseNames } from "../vault-names.ts";
import { dispatchUtility } from "../worker/dispatch-utility.ts";
import { writeWithoutStalling } from "../write-without-stalling.ts";

export interface VaultDoors {
  readonly contextService?: {
    getActiveUserContext(preferredVaultId?: string): Promise<ExecutionContext | undefined>;
  };
  readonly dbInfra?: DatabaseInfrastructure;
}

/** A vault that the active user has opened. */
export class UserVault {
  readonly id: string;
  readonly name: string;
  /** The data folder. It may be on a drive that isn't connected. */
  readonly path: string;
  readonly databasePath: string;
  readonly user: ExecutionContext;
  readonly #database: DatabaseAPI;

  constructor(user: ExecutionContext, dbInfra: DatabaseInfrastructure, { id, name, path }: VaultRecord) {
    this.id = id;
    this.name = name;
    this.path = path;
    this.databasePath = dbInfra.connectionManager.getDatabasePath(vaultDatabaseNames(id).blocks);
    this.user = user;
    this.#database = new DatabaseAPI(user, dbInfra);
  }

  /** For short reads. What it gives is not to be kept across an `await`: a refresh may close it. */
  readonly connect = (): QueryConnection => this.#database.vault(this.id);

  /** All of the work is done or nothing. While somebody else writes, the window goes on. */
  write<Result>(work: (vault: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(this.connect, work);
  }

  /** For whatever takes long: has a thread do one of the utility worker's operations to the database. */
  async runInWorker<Operation extends UtilityOperation>(
    operation: Operation,
    params?: Readonly<Record<string, unknown>>,
  ): Promise<UtilityResult<Operation>> {
    const workerPool = findService(ServiceTokens.WorkerPoolSubsystem);
    if (!workerPool) throw new Error("No worker is there for the vault's database");
    const actor = this.user.getSnapshot();
    return (await dispatchUtility(workerPool, this.databasePath, actor, operation, params))!;
  }
}

/**
 * The way into a vault for whatever a person asks for, be it in the window or through an action. The vault is named by
 * its id, with or without the prefix, or is the active one. Fails unless it is the active user's own and is there.
 */
export async function openUserVault(
  reference?: string,
  { contextService, dbInfra }: VaultDoors = findVaultDoors(),
): Promise<UserVault> {
  if (!contextService) throw new Error("Context service not initialized");
  if (!dbInfra) throw new Error("Database infrastructure not initialized");
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const wanted = reference || (await vaults?.resolveActiveVaultId());
  if (!wanted) throw new DatabaseAPIError("No active vault selected", "NO_ACTIVE_VAULT");
  const id = toVaultId(wanted);
  const user = await contextService.getActiveUserContext(id);
  if (!user) throw new Error("No active user context");
  const record = user.vaults.find((vault) => toVaultId(vault.id) === id);
  if (!record) {
    throw new DatabaseAPIError(`Access denied to vault: ${stripVaultPrefix(wanted)}`, "VAULT_ACCESS_DENIED");
  }
  dbInfra.quotaEnforcer.checkQuota(user);
  const vault = new UserVault(user, dbInfra, record);
  // Opening a missing database would create an empty one in its place.
  if (!existsSync(vault.databasePath)) {
    const message = `The database of the vault "${vault.name}" can't be found: ${vault.databasePath}`;
    throw new DatabaseAPIError(message, "VAULT_DATABASE_MISSING");
  }
  return vault;
}

function findVaultDoors(): VaultDoors {
  return {
    contextService: findService(ServiceTokens.ContextInfra)?.contextService,
    dbInfra: findService(ServiceTokens.DatabaseInfra),
  };
}
