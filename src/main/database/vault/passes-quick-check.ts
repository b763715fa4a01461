import Database from "better-sqlite3";

/**
 * Whether the file is sound as a database. What its full-text indexes hold is left out: reading that takes several
 * times as long as all the rest, and a damaged index, which can be made anew, must not lock the user out of a vault.
 */
export function passesQuickCheck(path: string): boolean {
  const raw = new Database(path, { readonly: true });
  try {
    // SQLite has each module check its own tables, and this one has nothing to say about them.
    raw.table("fts5", { columns: ["content"], *rows() {} });
    return raw.pragma("quick_check(1)", { simple: true }) === "ok";
  } finally {
    raw.close();
  }
}
