/** Tells, at the root of a vault's data folder, whose it is and what it holds. */
export const VAULT_MANIFEST_FILENAME = "vault-metadata.json";
