/*
 * Reads a vault's version, selects the steps between it and the target, and applies them in turn.
 * The first failure ends the run, since later steps build on earlier ones, and is returned with
 * the version reached so far. An optional listener is told as each step starts, completes or
 * fails.
 */
import { setImmediate as letLogLeave } from "node:timers/promises";
import { messageOf } from "../../../libs/message-of.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { applyVaultMigration, getVaultSchemaVersion } from "./apply-vault-migration.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";
import { selectPendingVaultMigrations } from "./vault-migrations.ts";

export interface VaultMigrationResult {
  readonly vaultId: string;
  readonly previousVersion: number;
  readonly currentVersion: number;
  readonly migrationsApplied: readonly number[];
  readonly success: boolean;
  readonly error?: string;
}

/** Hears of every step. */
export interface StepReports {
  /**
   * The index counts from 0 among the pending steps, so it isn't the migration's version.
   */
  started(migration: VaultMigration, index: number): void;
  completed(migration: VaultMigration, index: number, durationMs: number): void;
  failed(migration: VaultMigration, durationMs: number, error: unknown): void;
}

/**
 * A vault newer than the application counts as needing nothing, just like one that is up to date.
 */
export function vaultNeedsMigration(databaseApi: MigrationDatabaseAPI, vaultId: string): boolean {
  return getVaultSchemaVersion(databaseApi, vaultId) < CURRENT_VAULT_SCHEMA_VERSION;
}

/** Brings a vault forward, step by step. A step that fails is answered, not thrown. */
export async function runVaultMigrationSteps(
  databaseApi: MigrationDatabaseAPI,
  vaultId: string,
  targetVersion = CURRENT_VAULT_SCHEMA_VERSION,
  reports?: StepReports,
): Promise<VaultMigrationResult> {
  const previousVersion = getVaultSchemaVersion(databaseApi, vaultId);
  const migrationsApplied: number[] = [];
  // A function, so that the version is read from the database when the answer is made. Starting at
  // 32 with step 34 failing, it gives 33 as current and 32 as previous.
  const result = () => ({
    vaultId,
    previousVersion,
    currentVersion: getVaultSchemaVersion(databaseApi, vaultId),
    migrationsApplied,
  });
  for (const [index, migration] of selectPendingVaultMigrations(previousVersion, targetVersion).entries()) {
    const startedAt = performance.now();
    // Counted from before the pause for the log, so a step's duration includes that wait.
    const elapsedMs = () => Math.round(performance.now() - startedAt);
    reports?.started(migration, index);
    // A worker's log leaves its thread only between two pieces of work.
    await letLogLeave();
    try {
      applyVaultMigration(migration, databaseApi, vaultId);
    } catch (error) {
      reports?.failed(migration, elapsedMs(), error);
      return { ...result(), success: false, error: messageOf(error) };
    }
    // Comes after the step has returned, so a failed version never appears in the list.
    migrationsApplied.push(migration.version);
    reports?.completed(migration, index, elapsedMs());
  }
  return { ...result(), success: true };
}
