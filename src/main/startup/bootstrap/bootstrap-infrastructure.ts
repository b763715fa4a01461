/*
 * Builds the database, context and file system services in a fixed order and returns them as one
 * result. The paths are checked before a database is opened, and the registry is brought up to
 * date through a temporary context held in memory, before the persistent context is created. After
 * that a first launch gets its user and vault, while a later one has its vault databases
 * recovered. An error from any of these steps ends in one place, which closes the connections and
 * wraps the error with advice for the user.
 */
import { join } from "node:path";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { announceAgain } from "../../database/announce-replaced-database.ts";
import type { ContextPersistence } from "../../database/context/context-persistence.ts";
import { ContextPersistenceSQLite } from "../../database/context/context-persistence-sqlite.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { ExecutionContextService } from "../../database/context/execution-context-service.ts";
import { InMemoryContextPersistence } from "../../database/context/in-memory-context-persistence.ts";
import { createAppExecutionContext } from "../../database/context/permission-templates.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { initializeDatabaseInfrastructure } from "../../database/initialize-database-infrastructure.ts";
import { VaultDatabaseSQLite } from "../../database/vault/vault-database-sqlite.ts";
import { initializeFileSystem } from "../../filesystem/infrastructure/initialize-file-system.ts";
import { messageOf } from "../../libs/message-of.ts";
import { mayShowWindows } from "../migration/may-show-windows.ts";
import { adoptOwnFolders } from "./adopt-own-folders.ts";
import { BootstrapError } from "./bootstrap-error.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import type { BootstrapOptions, BootstrapResult, FirstLaunchResult } from "./bootstrap-result.ts";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { explainBootstrapFailure } from "./explain-bootstrap-failure.ts";
import { checkFirstLaunch, setupFirstLaunch } from "./first-launch.ts";
import { recoverVaultDatabases } from "./recover-vault-databases.ts";
import { tellAboutVaultLosses } from "./tell-about-vault-losses.ts";
import { validateBootstrapPaths } from "./validate-bootstrap-paths.ts";

const MAX_CONNECTIONS = 10;
/**
 * Counts only on a first launch, and only if the options name no vault.
 */
const DEFAULT_VAULT_NAME = "My Vault";

/** Brings up what all features stand on. A failed run leaves nothing open and can be repeated. */
export async function bootstrapInfrastructure(options: BootstrapOptions): Promise<BootstrapResult> {
  const { appDataPath, shellEnv } = options;
  // Declared outside the try block so that the catch block can close it. It is still undefined
  // when the path check fails, and the cleanup is then skipped.
  let database: DatabaseInfrastructure | undefined;
  try {
    logFramed("[Bootstrap] Starting Phase 2: Infrastructure Bootstrap");
    // Comes before any database is touched, so a missing folder is reported as such and not as a
    // failed connection.
    await validateBootstrapPaths(appDataPath, shellEnv);
    const databaseFolder = join(appDataPath, "config", "database");
    announceAgain(options.eventBus, databaseFolder);
    database = initializeDatabaseInfrastructure({
      appDataPath: databaseFolder,
      vaultsBasePath: join(appDataPath, "config", "vaults"),
      maxConnections: MAX_CONNECTIONS,
    });
    // The await is needed: if the promise were returned as it is, a rejection would bypass the
    // catch block and leave the connections open.
    const result = await buildOn(database, options);
    logFramed("[Bootstrap] Phase 2 complete - Infrastructure ready");
    return result;
  } catch (error) {
    const reason = messageOf(error);
    const stack = error instanceof Error ? error.stack : undefined;
    // Logged before the cleanup, so the first failure is on record even if closing the connections
    // throws as well.
    bootstrapLogger.error("[Bootstrap] Infrastructure initialization failed", { error: reason, stack });
    await database?.connectionManager.closeAllConnections();
    database?.quotaEnforcer.destroy();
    // The advice is looked up with the bare reason, not with the prefixed message, because one of
    // its checks looks at how the text starts. Spread last, it sets the severity and the user
    // message.
    throw new BootstrapError(`Failed to bootstrap infrastructure: ${reason}`, "BOOTSTRAP_ERROR", {
      cause: error,
      ...explainBootstrapFailure(reason, appDataPath),
    });
  }
}

async function buildOn(
  database: DatabaseInfrastructure,
  { appDataPath, defaultVaultConfig, eventBus, shellEnv }: BootstrapOptions,
): Promise<BootstrapResult> {
  // Both contexts are made alike and differ only in where they are kept.
  const createContext = (persistence: ContextPersistence) =>
    createAppExecutionContext(persistence, eventBus, {
      version: getPlatformShell().application.version,
      environment: shellEnv.isPackaged ? "production" : "development",
      appDataPath,
    });
  // Stands in until the registry is ready, as the persistent context is built on the database
  // connections and is written during this start.
  const temporaryContext = createContext(new InMemoryContextPersistence());
  const temporaryApi = new DatabaseAPI(temporaryContext, database);
  await ensureActorsDatabase(temporaryApi, appDataPath);
  adoptOwnFolders(temporaryApi, appDataPath);

  bootstrapLogger.info("[Bootstrap] Initializing context persistence");
  const persistence = new ContextPersistenceSQLite(database.connectionManager);
  bootstrapLogger.info("[Bootstrap] Context persistence initialized");
  // Handed over as a function, so that the context is created between the log lines that announce
  // and confirm it.
  const appContext = await initializeAppLevelContext(() => createContext(persistence));

  // From here on the work runs under the persisted context; the temporary one is not used again.
  const api = new DatabaseAPI(appContext, database);
  const vaultName = defaultVaultConfig?.name ?? DEFAULT_VAULT_NAME;
  // Awaited before the file system is set up, so the vaults are created or recovered by then.
  const firstLaunch = await prepareVaults(api, appDataPath, vaultName);

  bootstrapLogger.info("[Bootstrap] Initializing FileSystem infrastructure");
  const filesystem = initializeFileSystem(
    eventBus,
    { localRoot: shellEnv.getPath("documents"), appEnv: shellEnv },
    new VaultDatabaseSQLite(database.connectionManager),
  );
  bootstrapLogger.info("[Bootstrap] FileSystem infrastructure initialized");

  bootstrapLogger.info("[Bootstrap] Initializing Context infrastructure");
  const contextService = new ExecutionContextService({ database, persistence, eventBus, appContext });
  const contextInfra = { contextService, persistence, appContext };
  bootstrapLogger.info("[Bootstrap] Context infrastructure initialized", {
    hasContextService: true,
    hasPersistence: true,
    hasAppContext: true,
  });
  return { shellEnv, eventBus, database, filesystem, contextInfra, firstLaunch };
}

async function initializeAppLevelContext(create: () => ExecutionContext): Promise<ExecutionContext> {
  bootstrapLogger.info("[Bootstrap] Creating app-level execution context");
  const context = create();
  const { id, type, actorId } = context;
  bootstrapLogger.info("[Bootstrap] App-level execution context created", { id, type, actorId });
  bootstrapLogger.info("[Bootstrap] Persisting app-level execution context to database");
  // Awaited so that a failed write stops the bootstrap, instead of showing up later in a context
  // that was never stored.
  await context.flush();
  bootstrapLogger.info("[Bootstrap] App-level execution context persisted");
  return context;
}

/**
 * Chooses between setup and recovery by whether the registry has a user. Errors of either pass
 * through to the bootstrap, which then closes everything.
 */
async function prepareVaults(
  api: DatabaseAPI,
  appDataPath: string,
  vaultName: string,
): Promise<FirstLaunchResult> {
  if (checkFirstLaunch(api)) {
    bootstrapLogger.info("[Bootstrap] First launch detected - running setup");
    return setupFirstLaunch(api, appDataPath, vaultName);
  }
  bootstrapLogger.info("[Bootstrap] Normal launch - loading existing data");
  // The recovery itself is waited for; only telling the user about its losses runs beside the rest
  // of the start.
  const losses = await recoverVaultDatabases(api, appDataPath);
  // The start goes on meanwhile.
  if (mayShowWindows()) void tellAboutVaultLosses(losses);
  // No default user or vault is named here, so readers of the result must expect both to be
  // undefined.
  return { wasFirstLaunch: false };
}

function logFramed(message: string): void {
  const line = "=".repeat(80);
  for (const text of [line, message, line]) bootstrapLogger.info(text);
}
