import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { salvageRows } from "../../database/salvage-rows.ts";

/** What could not be taken over from a damaged file. */
export interface LostSecrets {
  readonly scopes: readonly string[];
  /** Whether there may have been others, of which not even the scopes could be read. */
  readonly mayHaveMore: boolean;
}

const SECRETS = { table: "secrets", key: "scope", index: "idx_secrets_scope" };
const INSERT = `INSERT OR IGNORE INTO secrets (scope, data, created_at, updated_at, expires_at, type, service)
  VALUES (@scope, @data, @created_at, @updated_at, @expires_at, @type, @service)`;

/** Copies each secret that can still be read, encrypted as it is. Fails if the new file has no room for them. */
export function salvageSecrets(damagedPath: string, target: QueryConnection): LostSecrets {
  const { rows, lostKeys, mayHaveMore } = salvageRows<{ scope: string }>(damagedPath, SECRETS);
  const unsaved = rows.filter((row) => target.run(INSERT, row).changes === 0).map(({ scope }) => scope);
  return { scopes: [...lostKeys, ...unsaved], mayHaveMore };
}
