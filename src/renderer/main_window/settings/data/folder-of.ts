import type { VaultInfo } from "../../../../main/filesystem/vaults/vault-service.ts";

/** The application's own folder, which holds `config/vaults/<id>/<id>.db` of each vault. */
export function folderOf({ databasePath }: Pick<VaultInfo, "databasePath">): string | undefined {
  return /^(.+)[/\\]config[/\\]vaults[/\\]/.exec(databasePath)?.[1];
}
