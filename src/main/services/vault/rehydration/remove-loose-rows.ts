import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface Reference {
  readonly id: number;
  readonly column: string;
  readonly onDelete: string;
}

/**
 * For rows that were written without checks. Where the row is missing that they name, it happens to them what their
 * definition says for its deletion. Each table comes after those that it refers to.
 */
export function removeLooseRows(vault: QueryConnection, tables: readonly string[]): void {
  for (const table of tables) {
    const references = vault.all<Reference>(
      `SELECT id, "from" AS column, on_delete AS onDelete FROM pragma_foreign_key_list(?)`,
      table,
    );
    const loose = vault.raw.pragma(`foreign_key_check(${table})`) as { rowid: number; fkid: number }[];
    for (const { rowid, fkid } of loose) {
      const { column, onDelete } = references.find(({ id }) => id === fkid)!;
      const change =
        onDelete === "SET NULL" ? `UPDATE ${table} SET ${column} = NULL` : `DELETE FROM ${table}`;
      vault.run(`${change} WHERE rowid = ?`, rowid);
    }
  }
}
