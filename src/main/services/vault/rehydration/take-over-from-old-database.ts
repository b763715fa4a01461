import Database from "better-sqlite3";
import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { countWrittenRecords } from "./count-written-records.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";
import { RowCopier } from "./row-copier.ts";
import { type TakenSource, takeOverSources } from "./take-over-sources.ts";
import { takeOverWrittenRecords } from "./take-over-written-records.ts";

export interface DatabasePair {
  /** The new one, with all that the vault's folder holds. */
  readonly path: string;
  readonly oldPath: string;
}

export interface TakeOver {
  readonly sources: readonly TakenSource[];
  /** What could not be read. Null where nothing could be. */
  readonly leftBehind: readonly RecordCount[] | null;
}

/**
 * Copies from the old database what the vault's folder doesn't hold. Nobody may write to either of them. Takes long, so it
 * is to be called in a thread.
 */
export function takeOverFromOldDatabase({ path, oldPath }: DatabasePair): TakeOver {
  const before = countWrittenRecords(oldPath);
  const old = LenientVaultReader.open(oldPath);
  if (!old) return { sources: [], leftBehind: null };
  const raw = new Database(path);
  let sources: readonly TakenSource[];
  try {
    // Rows can come before those that they refer to.
    raw.pragma("foreign_keys = OFF");
    const vault = new QueryConnection(raw);
    const copier = new RowCopier(vault, old);
    sources = vault.transaction(() => {
      const taken = takeOverSources(copier);
      takeOverWrittenRecords(copier);
      return taken;
    });
  } finally {
    raw.close();
    old.close();
  }
  if (!before) return { sources, leftBehind: null };
  const after = new Map(countWrittenRecords(path)?.map(({ record, count }) => [record, count ?? 0]));
  const written = before.map((counted) => ({
    ...counted,
    count: counted.count === null ? null : counted.count - (after.get(counted.record) ?? 0),
  }));
  const lostEntries = sources.reduce<number | null>(
    (sum, { lostCount }) => (sum === null || lostCount === null ? null : sum + lostCount),
    0,
  );
  const entries = { record: "entries", names: ["entry", "entries"] as const, isPart: false };
  const leftBehind = [{ ...entries, count: lostEntries }, ...written];
  return { sources, leftBehind: leftBehind.filter(({ count }) => count === null || count > 0) };
}
