/*
 * Checks that adoptOwnVaultFolders() rewrites a vault's recorded path only if it ends in
 * vaults-data and the vault's id, no longer exists, and has a counterpart in the present data
 * folder.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { adoptOwnVaultFolders } from "./adopt-own-vault-folders.ts";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { tempUserData } from "./testing/temp-user-data.ts";

it("finds the folders of vaults that came along to another computer, and leaves those that the user has placed", async () => {
  const { api, folder } = tempUserData();
  await ensureActorsDatabase(api, folder);
  const own = (id: string) => join(folder, "vaults-data", id);
  const paths = {
    "vault-1": "/home/ada/.config/Kestrune/vaults-data/vault-1",
    "vault-2": "C:\\Users\\Ada\\AppData\\Roaming\\Kestrune\\vaults-data\\vault-2",
    "vault-3": "/media/ada/Disk/Diaries",
    "vault-4": "/home/ada/.config/Kestrune/vaults-data/vault-4",
  };
  const sql = "INSERT INTO vaults (id, name, path, created_at, updated_at) VALUES (?, 'Mine', ?, 1, 1)";
  for (const [id, path] of Object.entries(paths)) {
    api.get("actors.db").run(sql, id, path);
    // vault-4 has the right layout but no folder here, so it must keep its path.
    if (id !== "vault-4") mkdirSync(own(id), { recursive: true });
  }

  adoptOwnVaultFolders(api, folder);

  const found = api.get("actors.db").all<{ id: string; path: string }>("SELECT id, path FROM vaults");
  // Only the first two change; vault-3 stays because its path ends in Disk/Diaries, not in
  // vaults-data/vault-3.
  expect(Object.fromEntries(found.map(({ id, path }) => [id, path]))).toEqual({
    ...paths,
    "vault-1": own("vault-1"),
    "vault-2": own("vault-2"),
  });
});
