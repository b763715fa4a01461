import type { UtilityOperation, UtilityResult } from "../../../workers/utility-worker.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { WorkerExecutionContext } from "../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import type { VaultDoors } from "../vault/open-user-vault.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import { dispatchUtility } from "./dispatch-utility.ts";

export type RunInVault = <Operation extends UtilityOperation>(
  operation: Operation,
  params?: Readonly<Record<string, unknown>>,
) => Promise<UtilityResult<Operation> | undefined>;

/** Reaches the worker that does the long work on a vault's database. */
export class VaultWorker {
  readonly #services: VaultDoors;

  /** What isn't given is looked for when it is needed. */
  constructor(services: VaultDoors = {}) {
    this.#services = services;
  }

  resolveWorkerPool(): WorkerPoolSubsystem | undefined {
    return findService(ServiceTokens.WorkerPoolSubsystem);
  }

  getVaultDatabasePath(vaultId: string): string | undefined {
    const dbInfra = this.#services.dbInfra ?? findService(ServiceTokens.DatabaseInfra);
    try {
      return dbInfra?.connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks);
    } catch {
      return undefined;
    }
  }

  /** As whom the worker acts: the active user or, while there is none, nobody in particular. */
  async getExecutionContext(): Promise<WorkerExecutionContext> {
    const contextService =
      this.#services.contextService ?? findService(ServiceTokens.ContextInfra)?.contextService;
    try {
      const context = await contextService?.getActiveUserContext();
      if (context) return context.getSnapshot();
    } catch {
      // The worker only names the actor in its log.
    }
    return WorkerPayloadFactory.createForTest("utility", null).executionContext;
  }

  async run<Operation extends UtilityOperation>(
    workerPool: WorkerPoolSubsystem,
    vaultId: string,
    operation: Operation,
    params?: Readonly<Record<string, unknown>>,
  ): Promise<UtilityResult<Operation> | undefined> {
    const run = await this.open(workerPool, vaultId);
    return run(operation, params);
  }

  /** Lets the same worker do one thing after another to a vault's database. */
  async open(workerPool: WorkerPoolSubsystem, vaultId: string): Promise<RunInVault> {
    const dbPath = this.getVaultDatabasePath(vaultId);
    if (!dbPath) throw new Error("Could not determine vault database path");
    const context = await this.getExecutionContext();
    return (operation, params) => dispatchUtility(workerPool, dbPath, context, operation, params);
  }
}
