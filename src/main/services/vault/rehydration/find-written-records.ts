import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { findOldestMigrationBackup } from "../../../database/vault/migration-backup-files.ts";
import { countWrittenRecords } from "./count-written-records.ts";

export interface WrittenRecords {
  /** Where they can be read. */
  readonly databasePath: string;
  readonly counts: readonly RecordCount[];
}

/** What people wrote in a vault: as its database tells it, or else the copy from before its last upgrade. */
export function findWrittenRecords(databasePath: string): WrittenRecords | undefined {
  for (const path of [databasePath, findOldestMigrationBackup(databasePath)]) {
    const counts = path && countWrittenRecords(path);
    if (counts) return { databasePath: path, counts };
  }
  return undefined;
}
