/** The task of the migration worker. */
export interface MigrationPipelinePayload {
  readonly pipelineId: string;
  readonly plan: MigrationPlan;
  readonly appDataPath: string;
}

export interface MigrationPlan {
  readonly totalMigrations: number;
  readonly totalWeight: number;
  readonly requiresBackup: boolean;
  readonly batches: readonly MigrationBatch[];
}

/** The pending work on one vault's database. */
export interface MigrationBatch {
  readonly schemaType: "vault";
  readonly dbPath: string;
  /** The vault's name, as the user knows it. */
  readonly dbName: string;
  readonly vaultId?: string;
  readonly currentVersion: number;
  readonly targetVersion: number;
  readonly requiresBackup: boolean;
  readonly totalWeight: number;
}

export interface MigrationPipelineResult {
  readonly success: boolean;
  /** The steps applied by the batches that succeeded. */
  readonly totalMigrations: number;
  readonly totalDurationMs: number;
  readonly batches: readonly MigrationBatchResult[];
  readonly errors: readonly MigrationError[];
}

export interface MigrationBatchResult {
  readonly dbPath: string;
  readonly dbName: string;
  readonly vaultId?: string;
  readonly previousVersion: number;
  readonly currentVersion: number;
  readonly migrationsApplied: readonly number[];
  readonly success: boolean;
  readonly durationMs: number;
  readonly error?: MigrationError;
}

export interface MigrationError {
  readonly migrationId: string;
  readonly version: number;
  readonly dbPath: string;
  readonly dbName: string;
  readonly message: string;
  readonly code: string;
}
