/*
 * Moves the action work runtime to a SQLite store once the schema can hold jobs. It checks the
 * schema version, takes the bound runtime or makes one, ends what was left unfinished, and only
 * then swaps the store. Errors on the way are logged as a warning instead of thrown, so the caller
 * carries on.
 */
import type { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ReplaceableDatabase } from "../../../database/replaceable-database.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { INTERRUPTION } from "./action-work-job.ts";
import { ActionWorkRuntime } from "./action-work-runtime.ts";
import { SqliteActionWorkStore } from "./sqlite-action-work-store.ts";

const FIRST_VERSION_WITH_JOBS = 6;

/** Has the jobs of long actions outlive the process. Until then, and where it fails, they are kept in memory. */
export async function initializeActionWorkStore(
  container: DIContainer,
  logger: NamedLogger,
  database: Pick<ReplaceableDatabase, "connect">,
  path: string,
  migrationError?: unknown,
): Promise<void> {
  try {
    const { migrationManager } = container.resolve(ServiceTokens.DatabaseInfra);
    const currentVersion = await migrationManager.getSchemaVersion(path);
    // Version 5 stops here and version 6 goes on, but a migration error stops at any version.
    if (migrationError || currentVersion < FIRST_VERSION_WITH_JOBS) {
      const message = "Action work runtime store migration incomplete — using in-memory fallback";
      logger.warn(message, { currentVersion, error: migrationError && messageOf(migrationError) });
      return;
    }
    const runtime = container.hasBinding(ServiceTokens.ActionWorkRuntime)
      ? container.resolve(ServiceTokens.ActionWorkRuntime)
      : new ActionWorkRuntime();
    // A repeated start finds the jobs of this very process.
    if (runtime.store instanceof SqliteActionWorkStore) return;
    const store = new SqliteActionWorkStore(() => database.connect());
    // Must come before the swap: it ends all queued, running and canceling jobs in the table, and
    // afterwards these could be jobs of this process. If it throws, the runtime still has its
    // former store.
    await store.endUnfinishedJobs(INTERRUPTION);
    runtime.replaceStore(store);
    container.rebind(ServiceTokens.ActionWorkRuntime, runtime, { type: "singleton" });
    logger.info("Action work runtime store initialized", { path });
  } catch (error) {
    const message = "Action work runtime store not available — using in-memory fallback";
    logger.warn(message, { error: messageOf(error) });
  }
}
