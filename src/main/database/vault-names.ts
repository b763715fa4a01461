const PREFIX = "vault-";
const FILE_ENDING = /(-vector|-semantic)?\.db$/i;

export function stripVaultPrefix(vaultId: string): string {
  return vaultId.startsWith(PREFIX) ? vaultId.slice(PREFIX.length) : vaultId;
}

/** The id of the vault that a caller means by an id, with or without its prefix, or by a database's name. */
export function toVaultId(reference: string): string {
  return PREFIX + stripVaultPrefix(reference.replace(FILE_ENDING, ""));
}

/** The name of a vault's block database, without the ending ".db". */
export function vaultDatabaseName(vaultId: string): string {
  return vaultId.startsWith(PREFIX) ? vaultId : PREFIX + vaultId;
}

export function vaultDatabaseNames(vaultId: string) {
  const name = vaultDatabaseName(vaultId);
  return { blocks: `${name}.db`, vectors: `${name}-vector.db`, semantic: `${name}-semantic.db` };
}
