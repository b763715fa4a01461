import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { ToastPublisher } from "../../../core/event-bus/toast-publisher.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { type InterruptedDelete, scanForInterruptedDeletes } from "../deletion/deletion-state.ts";

/** Through which the upkeep of a vault's storage learns what belongs to a datastore and what is left over. */
export class ReconcilerAccess {
  readonly #services: Pick<DatastoreServices, "contextService" | "dbInfra" | "logger">;
  readonly #toasts: Pick<ToastPublisher, "warning">;

  constructor(
    services: Pick<DatastoreServices, "contextService" | "dbInfra" | "logger">,
    toasts: Pick<ToastPublisher, "warning">,
  ) {
    this.#services = services;
    this.#toasts = toasts;
  }

  /** Also those that are being deleted. Fails rather than giving too few: what belongs to no datastore is removed. */
  readLiveDatastoreGuids(vaultId: string): ReadonlySet<string> {
    const datastores = this.#vault(vaultId).all<{ guid: string }>("SELECT guid FROM datastore");
    return new Set(datastores.map(({ guid }) => guid));
  }

  scanCappedInterruptedDeletes(vaultId: string): readonly InterruptedDelete[] {
    return scanForInterruptedDeletes(this.#vault(vaultId)).capped;
  }

  /** Tells the user, who alone can have these deletions tried again. */
  surfaceCappedDeletes(vaultId: string, capped: readonly InterruptedDelete[]): void {
    const [first] = capped;
    if (!first) return;
    const datastoreIds = capped.map(({ _id }) => _id);
    this.#services.logger.warn("[DatastoreSubsystem] Interrupted deletes wait for the user", {
      vaultId,
      datastoreIds,
    });
    const what = capped.length === 1 ? `“${first.name}”` : `${capped.length} datastores`;
    this.#toasts.warning(`Deleting ${what} could not be finished. Delete again to go on.`);
  }

  /** As the active user, since the application itself may not touch what lies in vaults. */
  async buildReconcilerFileSystemApi(): Promise<FileSystemAPI | undefined> {
    const files = findService(ServiceTokens.FileSystemInfra);
    const context = await this.#services.contextService?.getActiveUserContext();
    return files && context && new FileSystemAPI(context, files);
  }

  #vault(vaultId: string): QueryConnection {
    const { dbInfra } = this.#services;
    if (!dbInfra) throw new Error("Database infrastructure unavailable");
    return dbInfra.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }
}
