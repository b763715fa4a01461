import { existsSync } from "node:fs";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import { defaultVaultDataPath } from "./first-launch.ts";

/**
 * The register names the folders of vaults by their whole paths. Who takes the application's folder to another computer,
 * or to a user of another name, takes these folders along.
 */
export function adoptOwnVaultFolders(api: DatabaseAPI, appDataPath: string): void {
  const actors = api.get("actors.db");
  for (const { id, path } of actors.all<{ id: string; path: string }>("SELECT id, path FROM vaults")) {
    const ownPath = defaultVaultDataPath(appDataPath, id);
    const [folder, parent] = path.split(/[\\/]/).reverse();
    const wasOwn = folder === id && parent === "vaults-data";
    if (!wasOwn || existsSync(path) || !existsSync(ownPath)) continue;
    actors.run("UPDATE vaults SET path = ? WHERE id = ?", ownPath, id);
    bootstrapLogger.info("[Bootstrap] Vault data directory was moved along", { vaultId: id, path, ownPath });
  }
}
