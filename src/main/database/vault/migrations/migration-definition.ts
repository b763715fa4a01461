import type { VaultMigration } from "./vault-migration.ts";
import { VAULT_MIGRATIONS } from "./vault-migrations.ts";

/** What planning knows of a migration. */
export interface MigrationDefinition {
  readonly id: string;
  readonly version: number;
  readonly description: string;
  readonly schemaType: "vault";
  /** The cost, relative to a step that only touches small tables. */
  readonly weight: number;
  /** The database is copied before a migration that drops or rewrites what the user has stored. */
  readonly requiresBackup: boolean;
  readonly isTransactional: boolean;
  execute(): Promise<MigrationRefusal>;
}

interface MigrationRefusal {
  readonly success: false;
  readonly durationMs: 0;
  readonly error: { readonly message: string; readonly code: string };
}

/** The versions that cost more than 1. */
export const VAULT_MIGRATION_WEIGHTS: Readonly<Record<number, number>> = {
  1: 2,
  5: 3,
  6: 5,
  7: 2,
  8: 50,
  9: 3,
  10: 10,
  15: 3,
  19: 3,
  20: 4,
  23: 2,
  24: 2,
  45: 10,
};
export const VAULT_MIGRATIONS_REQUIRING_BACKUP: ReadonlySet<number> = new Set([5, 6, 8, 10, 23]);
/** These open a transaction of their own. */
export const NON_TRANSACTIONAL_VAULT_MIGRATIONS: ReadonlySet<number> = new Set([8]);

const MAX_SLUG_LENGTH = 40;

export function listVaultMigrationDefinitions(): MigrationDefinition[] {
  return VAULT_MIGRATIONS.map(toMigrationDefinition);
}

export function toMigrationDefinition({ version, description }: VaultMigration): MigrationDefinition {
  return {
    id: `vault-v${version}-${slugifyMigrationDescription(description)}`,
    version,
    description,
    schemaType: "vault",
    weight: VAULT_MIGRATION_WEIGHTS[version] ?? 1,
    requiresBackup: VAULT_MIGRATIONS_REQUIRING_BACKUP.has(version),
    isTransactional: !NON_TRANSACTIONAL_VAULT_MIGRATIONS.has(version),
    execute: refuseToExecute,
  };
}

export function slugifyMigrationDescription(description: string): string {
  return description
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_SLUG_LENGTH);
}

async function refuseToExecute(): Promise<MigrationRefusal> {
  const message =
    "MigrationDefinition.execute() should not be called directly. " +
    "Migrations are executed in the worker via VAULT_MIGRATIONS.";
  return { success: false, durationMs: 0, error: { message, code: "ADAPTER_PLACEHOLDER" } };
}
