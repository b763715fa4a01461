import type { VaultMigration } from "./vault-migration.ts";
import { VAULT_MIGRATIONS } from "./vault-migrations.ts";
