import { existsSync } from "node:fs";
import { basename } from "node:path";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { closeVault } from "../../database/vault/upgrade/closed-vaults.ts";
import {
  scanVaultDatabases,
  type VaultScanResult,
} from "../../database/vault/upgrade/scan-vault-databases.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import { StartupError } from "../pipeline/startup-error.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";
import {
  actorsDatabasePath,
  detectVaultMigrations,
  type MigrationDetection,
} from "./detect-vault-migrations.ts";
import { mayShowWindows } from "./may-show-windows.ts";
import { getMigrationReadinessBarrier } from "./migration-readiness-barrier.ts";
import { type MigrationOrchestratorResult, runVaultMigrations } from "./run-vault-migrations.ts";

type Plan = MigrationDetection["plan"];

/** Brings every vault's database to the current schema before anything reads it. */
export class MigrationPipelineStep implements StartupStep {
  static readonly config: StartupStepConfig = {
    displayName: "Database migrations",
    timeoutMs: 3_600_000,
    retryable: false,
    maxRetries: 0,
    severity: ErrorSeverity.FATAL,
    dependencies: ["initialize-core"],
    weight: 1,
  };

  readonly id = "migration-pipeline";
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  async run(): Promise<void> {
    this.#logger.info("MigrationPipelineStep: Detecting pending migrations");
    const appDataPath = getPlatformShell().application.getPath("userData");
    const detection = detectVaultMigrations({ appDataPath });
    this.#reportVaultsLeftAlone(detection);
    if (detection.plan.totalMigrations > 0) await this.#migrate(detection.plan, appDataPath);
    else this.#logger.info("MigrationPipelineStep: No pending migrations, skipping");
    this.#closeDamagedVaults(listVaults(appDataPath));
    getMigrationReadinessBarrier().markReady();
  }

  #reportVaultsLeftAlone({ missingVaults, uninitializedVaults, corruptedVaults }: MigrationDetection): void {
    if (missingVaults.length > 0) {
      this.#logger.warn("MigrationPipelineStep: Vaults with missing DB files", { vaults: missingVaults });
    }
    if (uninitializedVaults.length > 0) {
      this.#logger.error(
        "MigrationPipelineStep: Vaults with empty/uninitialized DB files (bootstrap recovery failed)",
        { vaults: uninitializedVaults },
      );
    }
    if (corruptedVaults.length > 0) {
      this.#logger.warn("MigrationPipelineStep: Vaults with corrupted DBs", { vaults: corruptedVaults });
    }
  }

  async #migrate(plan: Plan, appDataPath: string): Promise<void> {
    const { totalMigrations, totalWeight, requiresBackup, batches } = plan;
    this.#logger.info("MigrationPipelineStep: Running migration pipeline", {
      totalMigrations,
      totalWeight,
      batchCount: batches.length,
      requiresBackup,
      databases: batches.map(({ dbName, currentVersion, targetVersion, migrations }) => ({
        name: dbName,
        from: currentVersion,
        to: targetVersion,
        migrations: migrations.length,
      })),
    });
    await closeVaults(plan);
    const result = await runVaultMigrations(plan, { appDataPath, showProgressWindow: mayShowWindows() });
    for (const { migrationId, version, dbName, message, code, backupPath } of result.errors) {
      const attributes = { migrationId, version, dbName, message, code, backupPath };
      this.#logger.error("MigrationPipelineStep: Migration failed", attributes);
    }
    if (!result.pipelineResult) throw this.#explainEnd(result);
    if (!result.success) return;
    this.#logger.info("MigrationPipelineStep: All migrations completed", {
      totalDurationMs: result.totalDurationMs,
      migrationsApplied: result.pipelineResult.totalMigrations,
    });
  }

  /** What concerns all vaults ends the start. */
  #explainEnd({ errors, backups }: MigrationOrchestratorResult): StartupError {
    const paths = backups.map(({ backupPath }) => backupPath).join(", ");
    const places = paths && ` Backup available at: ${paths}`;
    return new StartupError(`Migration failed: ${errors[0]?.message ?? "Unknown error"}.${places}`, {
      stepId: this.id,
      severity: ErrorSeverity.FATAL,
      userMessage:
        "Your vaults could not be upgraded to this version of Kestrune. Nothing in them was changed. Start it again to try once more.",
    });
  }

  /** Nobody upgrades them, and a newer schema than theirs is expected of every vault that is opened. */
  #closeDamagedVaults(vaults: readonly VaultScanResult[]): void {
    for (const { dbPath, corrupted, currentVersion, targetVersion, error = "" } of vaults) {
      const isOutdated = currentVersion > 0 && currentVersion < targetVersion;
      if (corrupted && isOutdated) closeVault(dbPath, { code: "INTEGRITY_CHECK_FAILED", message: error });
    }
  }
}

/** What has begun during this start may have opened some. Nobody does any more until they are upgraded. */
async function closeVaults({ batches }: Plan): Promise<void> {
  const connections = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  for (const { dbPath } of batches) {
    closeVault(dbPath);
    VaultConnectionManager.getInstance().closeConnection(dbPath);
    await connections?.closeConnection(basename(dbPath));
  }
}

function listVaults(appDataPath: string): readonly VaultScanResult[] {
  const actorsDbPath = actorsDatabasePath(appDataPath);
  return existsSync(actorsDbPath) ? scanVaultDatabases(appDataPath, actorsDbPath).vaults : [];
}
