import { VAULT_INDEXES } from "./vault-indexes.ts";

export const STORED_INDEXES = "SELECT name, sql FROM sqlite_master WHERE type = 'index'";

export interface StoredIndex {
  readonly name: string;
  readonly sql: string | null;
}

/** The indexes that a vault lacks, or has as an earlier build of the application defined them. */
export function findOutdatedVaultIndexes(stored: readonly StoredIndex[]): string[] {
  const known = new Map(stored.map(({ name, sql }) => [name, sql]));
  return Object.entries(VAULT_INDEXES)
    .filter(([name, sql]) => known.get(name) !== sql.replace("IF NOT EXISTS ", ""))
    .map(([name]) => name);
}
