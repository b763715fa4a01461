/*
 * Does the shutdown barrier's last step, when the services that write are quiet. It saves the
 * execution contexts, releases prepared statements, then closes the vault connections and finally
 * the shared ones. The first two steps are best effort and only log a warning, whereas a failure
 * to close is logged and passed on to the barrier.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { LogAttributes } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { ContextPersistenceSQLite } from "../../database/context/context-persistence-sqlite.ts";
import { messageOf } from "../../libs/message-of.ts";

const SCOPE = "closeAndQuitSQLite";

const logger = OTelLoggerFactory.getLogger("kestrune.startup.shutdown");

/** Closes every database, so that each is left as a single file. */
export async function closeAndQuitSQLite(): Promise<void> {
  log("info", "event > closeAndQuitSQLite() - Starting database shutdown");
  const container = DIContainer.getInstance();
  // An application that ends early may have no databases yet. Returning normally lets the barrier
  // count this phase as done.
  if (!container.hasBinding(ServiceTokens.DatabaseInfra)) {
    log("warn", "event > SQLite > DatabaseInfra not bound; skipping shutdown");
    return;
  }
  try {
    const { connectionManager, quotaEnforcer } = container.resolve(ServiceTokens.DatabaseInfra);
    // Read before anything closes, so the closing lines below report how many were open at the
    // start: with 3 open, they say 3.
    const { totalConnections, connections } = connectionManager.getStats();
    const countOf = (database: string) => (connectionManager.hasConnection(database) ? 1 : 0);
    log("info", `event > SQLite > Secrets database closed ${countOf("secrets.db")} open connections`);
    log("info", `event > SQLite > Settings database closed ${countOf("settings.db")} open connections`);
    // Contexts come first, while the statements and connections that saving them may need still
    // exist.
    await saveContexts(container);
    log("info", "event > SQLite > Releasing prepared statements from actors.db consumers");
    releaseStatements(container);
    log("info", `event > SQLite > Closing ${totalConnections} database infrastructure connections`, {
      connections: connections.map(({ database }) => database),
    });
    // A vault's file stays in several parts while anybody else has it open.
    VaultConnectionManager.getInstance().closeAll();
    // Awaited before the quota enforcer is destroyed; if closing fails, the enforcer is left as it
    // is.
    await connectionManager.closeAllConnections();
    quotaEnforcer.destroy();
    log("info", `event > SQLite > Database infrastructure closed ${totalConnections} connections`);
    log("info", `event > SQLite > Total database connections closed: ${totalConnections}`);
    log("info", "event > SQLite > Database shutdown completed successfully");
  } catch (error) {
    log("error", `event > SQLite > Database shutdown failed: ${messageOf(error)}`, {
      errorStack: error instanceof Error ? error.stack : undefined,
    });
    // The barrier treats this phase as critical: the error keeps it from becoming complete, and
    // the application then exits with code 1.
    throw error;
  }
}

async function saveContexts(container: DIContainer): Promise<void> {
  if (!container.hasBinding(ServiceTokens.ContextInfra)) return;
  // Contexts that can't be saved must not keep the databases from closing.
  try {
    await container.resolve(ServiceTokens.ContextInfra).contextService.dispose();
  } catch (error) {
    log("warn", "event > SQLite > Failed to save execution contexts", { error: messageOf(error) });
  }
}

// They refer to the connection of actors.db, which can't tidy up its file while they exist.
function releaseStatements(container: DIContainer): void {
  try {
    container.resolve(ServiceTokens.FileSystemInfra).vaultService.db.releaseStatements();
    log("info", "event > SQLite > Released VaultDatabase prepared statements");
    const { persistence } = container.resolve(ServiceTokens.ContextInfra);
    // Another kind of persistence is left alone, as only this class is known here to have
    // statements to release.
    if (persistence instanceof ContextPersistenceSQLite) persistence.releaseStatements();
  } catch (error) {
    log("warn", "event > SQLite > Failed to release VaultDatabase statements", { error: messageOf(error) });
  }
}

/**
 * Details are spread last, so a scope among them would replace the default one.
 */
function log(level: "info" | "warn" | "error", message: string, details?: LogAttributes): void {
  logger[level](message, { scope: SCOPE, ...details });
}
