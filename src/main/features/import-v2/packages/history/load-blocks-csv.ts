import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { csvRowToTempDbBlock } from "../../pipeline/rehydration/csv-row-to-temp-db-block.ts";
import type { CsvRecord } from "../../shared/csv.ts";
import type { Cancellation } from "./cancellation.ts";
import { type CsvFailures, PackageCsv } from "./package-csv.ts";

export const SNAPSHOT_FAILURES: CsvFailures = {
  parsing: "Snapshot CSV parse error in",
  reading: "Snapshot CSV read error for",
};

interface LoadOptions {
  readonly failures: CsvFailures;
  readonly signal?: Cancellation | undefined;
  /** Adds what older files lack. */
  readonly complete?: (records: readonly CsvRecord[]) => readonly CsvRecord[];
}

/** Loads the blocks that a datastore had after an event, and tells how many there are. */
export async function loadBlocksCsv(
  tempDb: TempDatabase,
  csvPath: string,
  { failures, signal, complete = (records) => records }: LoadOptions,
): Promise<number> {
  const csv = await PackageCsv.open(csvPath, failures);
  let count = 0;
  try {
    while (true) {
      signal?.throwIfAborted();
      const records = await csv.take(RECOMMENDED_BATCH_SIZE);
      if (records.length === 0) return count;
      const named = records.filter(({ sourceUid }) => sourceUid);
      await tempDb.insertNewStateBlocksBatch(complete(named).map(csvRowToTempDbBlock));
      count += named.length;
    }
  } finally {
    await csv.close();
  }
}

/** Loads a stored snapshot, to compare it with what the later events make of it. */
export function loadSnapshotCsv(
  tempDb: TempDatabase,
  csvPath: string,
  signal?: Cancellation,
): Promise<number> {
  return loadBlocksCsv(tempDb, csvPath, { failures: SNAPSHOT_FAILURES, signal });
}
