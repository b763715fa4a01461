/*
 * Sets up the databases and files that the user service needs in a test, on real classes instead
 * of fakes. It builds the file system parts around one VFS and one event bus and binds them, with
 * the given database's infrastructure and context, in the shared container. Call it before the
 * service is built and used, and reset the container afterwards, since the bindings outlive the
 * call.
 */
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { ContextInfrastructure } from "../../../database/context/context-infrastructure.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { VaultDatabaseSQLite } from "../../../database/vault/vault-database-sqlite.ts";
import { FileAccessInterface } from "../../../filesystem/access/file-access-interface.ts";
import { AppStorageAdapter } from "../../../filesystem/adapters/app-storage-adapter.ts";
import type { FileSystemInfrastructure } from "../../../filesystem/infrastructure/file-system-infrastructure.ts";
import { QuotaTracker } from "../../../filesystem/quota/quota-tracker.ts";
import { VFS } from "../../../filesystem/registry/vfs.ts";
import { VaultService } from "../../../filesystem/vaults/vault-service.ts";

/** Binds what users need of databases and files, with the application's folder at the given place. */
export function bindUserInfrastructure(database: DatabaseAPI, appDataPath: string): void {
  const eventBus = new CentralEventBus();
  const vfs = new VFS();
  vfs.registerProvider("app", new AppStorageAdapter(appDataPath));
  // Holds just the parts set here. The cast at the binding hides this from the compiler, so code
  // that needs another part would find it undefined.
  const files: Partial<FileSystemInfrastructure> = {
    vfs,
    eventBus,
    fai: new FileAccessInterface(vfs, eventBus),
    quotaTracker: new QuotaTracker(),
    vaultService: new VaultService(new VaultDatabaseSQLite(database.infra.connectionManager), {
      appDataPath,
    }),
  };
  const container = DIContainer.getInstance();
  const singleton = { type: "singleton" };
  const contexts: Partial<ContextInfrastructure> = { appContext: database.context };
  container.bind(ServiceTokens.DatabaseInfra, database.infra, singleton);
  container.bind(ServiceTokens.ContextInfra, contexts as ContextInfrastructure, singleton);
  container.bind(ServiceTokens.FileSystemInfra, files as FileSystemInfrastructure, singleton);
}
