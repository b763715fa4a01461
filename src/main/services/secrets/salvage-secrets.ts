import Database from "better-sqlite3";
import type { QueryConnection } from "../../database/connection/query-connection.ts";

/** What could not be taken over from a damaged file. */
export interface LostSecrets {
  readonly scopes: readonly string[];
  /** Whether there may have been others, of which not even the scopes could be read. */
  readonly mayHaveMore: boolean;
}

const BY_INDEX = "SELECT scope FROM secrets INDEXED BY idx_secrets_scope ORDER BY scope";
const BY_TABLE = "SELECT scope FROM secrets NOT INDEXED";
const COLUMNS = "scope, data, created_at, updated_at, expires_at, type, service";
const INSERT = `INSERT OR IGNORE INTO secrets (${COLUMNS})
  VALUES (@scope, @data, @created_at, @updated_at, @expires_at, @type, @service)`;

/** Copies each secret that can still be read, encrypted as it is. */
export function salvageSecrets(damagedPath: string, target: QueryConnection): LostSecrets {
  const everything: LostSecrets = { scopes: [], mayHaveMore: true };
  let source: Database.Database;
  try {
    source = new Database(damagedPath, { readonly: true });
  } catch {
    return everything;
  }
  try {
    const lists = [BY_INDEX, BY_TABLE].map((sql) => listScopes(source, sql));
    const scopes = [...new Set(lists.flatMap((list) => list.scopes))];
    return {
      scopes: scopes.filter((scope) => !copySecret(source, target, scope)),
      mayHaveMore: lists.every(({ isComplete }) => !isComplete),
    };
  } finally {
    source.close();
  }
}

function listScopes(source: Database.Database, sql: string): { scopes: string[]; isComplete: boolean } {
  const scopes: string[] = [];
  try {
    for (const scope of source.prepare<[], string>(sql).pluck().iterate()) scopes.push(scope);
    return { scopes, isComplete: true };
  } catch {
    return { scopes, isComplete: false };
  }
}

function copySecret(source: Database.Database, target: QueryConnection, scope: string): boolean {
  try {
    const row = source.prepare(`SELECT ${COLUMNS} FROM secrets WHERE scope = ?`).get(scope);
    if (!row) return false;
    target.run(INSERT, row);
    return true;
  } catch {
    return false;
  }
}
