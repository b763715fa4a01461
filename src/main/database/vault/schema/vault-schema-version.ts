import { VAULT_MIGRATIONS } from "../migrations/vault-migrations.ts";

/** The version of the newest numbered migration. New vaults are created in this form and need none of them. */
export const CURRENT_VAULT_SCHEMA_VERSION = VAULT_MIGRATIONS.at(-1)!.version;
