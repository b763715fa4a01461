import type { QueryConnection } from "../connection/query-connection.ts";

interface Reference {
  readonly table: string;
  readonly column: string;
  /** The column that it names. */
  readonly key: string;
  readonly onDelete: string;
}

/** Tells which rows go: "_id = ?" or "_id IN (SELECT …)". */
interface DoomedRows {
  readonly condition: string;
  readonly parameters?: readonly unknown[];
  /** Their references stay, since somebody else sees to them. */
  readonly except?: readonly string[];
}

/**
 * Does to every table that refers to these rows, directly or through others, what its definition says for their
 * deletion. For connections that don't enforce references, since that takes much longer for many rows.
 */
export function clearReferences(vault: QueryConnection, table: string, doomed: DoomedRows): void {
  const { condition, parameters = [], except = [] } = doomed;
  for (const reference of listReferences(vault, table)) {
    const { table: name, column, key, onDelete } = reference;
    // Rows that refer to others of their own table are chosen by the caller.
    if (name === table || except.includes(name)) continue;
    const isTheirs = `"${column}" IN (SELECT "${key}" FROM "${table}" WHERE ${condition})`;
    if (onDelete === "CASCADE") {
      clearReferences(vault, name, { condition: isTheirs, parameters });
      vault.run(`DELETE FROM "${name}" WHERE ${isTheirs}`, ...parameters);
    } else if (onDelete === "SET NULL") {
      vault.run(`UPDATE "${name}" SET "${column}" = NULL WHERE ${isTheirs}`, ...parameters);
    }
  }
}

interface KnownReferences {
  readonly schemaVersion: number;
  readonly byTable: Map<string, readonly Reference[]>;
}

const knownReferences = new WeakMap<QueryConnection, KnownReferences>();

/** Large deletions come in thousands of small batches: the definitions of all tables are only read again once they change. */
function listReferences(vault: QueryConnection, table: string): readonly Reference[] {
  const { schema_version: schemaVersion } = vault.get<{ schema_version: number }>("PRAGMA schema_version")!;
  let known = knownReferences.get(vault);
  if (known?.schemaVersion !== schemaVersion) {
    known = { schemaVersion, byTable: new Map() };
    knownReferences.set(vault, known);
  }
  const references = known.byTable.get(table) ?? readReferences(vault, table);
  known.byTable.set(table, references);
  return references;
}

function readReferences(vault: QueryConnection, table: string): Reference[] {
  return vault.all<Reference>(
    `SELECT owner.name AS "table", reference."from" AS column, coalesce(reference."to", '_id') AS key,
       reference.on_delete AS onDelete
     FROM sqlite_master AS owner JOIN pragma_foreign_key_list(owner.name) AS reference
     WHERE owner.type = 'table' AND reference."table" = ?`,
    table,
  );
}
