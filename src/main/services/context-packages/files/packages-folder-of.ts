/*
 * Derives the packages folder from the vault's own path, so each vault keeps its packages apart.
 */
import { join } from "node:path";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { VAULT_DATA_ENTRIES } from "../../vault/vault-data-folder.ts";

export const packagesFolderOf = ({ path }: Pick<UserVault, "path">): string =>
  join(path, VAULT_DATA_ENTRIES.application, "context-packages");
