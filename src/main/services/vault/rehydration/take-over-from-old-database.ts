import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { countWrittenRecords } from "./count-written-records.ts";
import { findWrittenRecords } from "./find-written-records.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";
import { RowCopier } from "./row-copier.ts";
import { type TakenSource, takeOverSources } from "./take-over-sources.ts";
import { takeOverWrittenRecords } from "./take-over-written-records.ts";

export interface DatabasePair {
  /** The new one, with all that the vault's folder holds. */
  readonly path: string;
  readonly oldPath: string;
  /** By GUID, how many blocks of each datastore were loaded that is not as it was in the end. */
  readonly loadedCounts?: ReadonlyMap<string, number>;
}

export interface TakeOver {
  readonly sources: readonly TakenSource[];
  /** What could not be read. Null where nothing could be. */
  readonly leftBehind: readonly RecordCount[] | null;
}

/**
 * Copies from the old database what the vault's folder doesn't hold, or from its copy what people wrote. Nobody may write to either of them. Takes long, so it
 * is to be called in a thread.
 */
export function takeOverFromOldDatabase({ path, oldPath, loadedCounts }: DatabasePair): TakeOver {
  const written = findWrittenRecords(oldPath);
  const sources = copyRows(path, oldPath, (copier) => takeOverSources(copier, loadedCounts)) ?? [];
  copyRows(path, written?.databasePath ?? oldPath, takeOverWrittenRecords);
  if (!written) return { sources, leftBehind: existsSync(oldPath) ? null : [] };
  const after = new Map(countWrittenRecords(path)?.map(({ record, count }) => [record, count ?? 0]));
  const lost = written.counts.map((counted) => ({
    ...counted,
    count: counted.count === null ? null : counted.count - (after.get(counted.record) ?? 0),
  }));
  const lostEntries = sources.reduce<number | null>(
    (sum, { lostCount }) => (sum === null || lostCount === null ? null : sum + lostCount),
    0,
  );
  const entries = { record: "entries", names: ["entry", "entries"] as const, isPart: false };
  const leftBehind = [{ ...entries, count: lostEntries }, ...lost];
  return { sources, leftBehind: leftBehind.filter(({ count }) => count === null || count > 0) };
}

/** Undefined where nothing of the old database can be read. */
function copyRows<Result>(
  path: string,
  oldPath: string,
  copy: (copier: RowCopier) => Result,
): Result | undefined {
  const old = LenientVaultReader.open(oldPath);
  if (!old) return undefined;
  const raw = new Database(path);
  try {
    // Rows can come before those that they refer to.
    raw.pragma("foreign_keys = OFF");
    const vault = new QueryConnection(raw);
    return vault.transaction(() => copy(new RowCopier(vault, old)));
  } finally {
    raw.close();
    old.close();
  }
}
