import Database from "better-sqlite3";
import { isDamagedFileError } from "../connection/file-fault.ts";
import { isReadableTable } from "./is-readable-table.ts";

/** Enough to learn of more than one damaged place. */
const MAX_FINDINGS = 100;

/**
 * Whether the file is sound as a database. The text index is left out: reading what it holds takes several times as long
 * as all the rest, and a damaged one, which can be made anew, must not lock the user out of a vault.
 */
export function passesQuickCheck(path: string): boolean {
  const raw = new Database(path, { readonly: true });
  try {
    // SQLite has each module check its own tables, and this one has nothing to say about them.
    raw.table("fts5", { columns: ["content"], *rows() {} });
    // The first answer tells of the file's pages. Damaged ones can make it the last.
    const findings = String(raw.pragma(`quick_check(${MAX_FINDINGS})`, { simple: true }));
    return findings === "ok" || (concernOnlyTextIndex(raw, findings) && areOtherTablesReadable(raw));
  } catch (error) {
    if (isDamagedFileError(error)) return false;
    throw error;
  } finally {
    raw.close();
  }
}

const OF_TEXT_INDEX = "name GLOB 'fts_block_*'";

function concernOnlyTextIndex(raw: Database.Database, findings: string): boolean {
  const roots = raw
    .prepare<[], number>(`SELECT rootpage FROM sqlite_schema WHERE type = 'table' AND ${OF_TEXT_INDEX}`)
    .pluck()
    .all();
  const harmless = new RegExp(
    `^(?:\\*\\*\\* in database main \\*\\*\\*|Page \\d+: never used|Tree (?:${roots.join("|")}) page \\d+: btreeInitPage\\(\\) .+)$`,
  );
  return findings.split("\n").every((finding) => harmless.test(finding));
}

function areOtherTablesReadable(raw: Database.Database): boolean {
  return raw
    .prepare<[], string>(
      `SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage > 0 AND NOT ${OF_TEXT_INDEX}`,
    )
    .pluck()
    .all()
    .every((table) => isReadableTable(raw, table));
}
