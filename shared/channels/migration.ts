/** What the main part tells the window that shows the upgrade of vaults. */
export const MigrationRendererChannel = {
  /** With a `MigrationProgressUpdate`. */
  PROGRESS: "migration:progress",
  COMPLETE: "migration:complete",
  /** With a `MigrationErrorNotice`. */
  ERROR: "migration:error",
} as const;

export interface MigrationProgressUpdate {
  readonly percent: number;
  readonly currentDb: string;
  readonly currentMigration: string;
  readonly migrationIndex: number;
  readonly totalMigrations: number;
  readonly message: string;
}

export interface MigrationErrorNotice {
  readonly message: string;
  readonly code?: string;
  readonly backupPath?: string;
}
