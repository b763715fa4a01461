/*
 * Checks which recorded folders adoptOwnFolders() points at the present data folder and which it
 * leaves alone. Each test works on a temporary data folder with real databases: it records paths,
 * creates some of the folders on disk, runs the adoption and compares the paths stored afterwards.
 * The vault tests share startWithVaults(); the agent test fills its own table.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { adoptOwnFolders } from "./adopt-own-folders.ts";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { tempUserData } from "./testing/temp-user-data.ts";

/** Gives the vaults these folders, and tells which they have once the application has started. */
async function startWithVaults(api: DatabaseAPI, folder: string, paths: Record<string, string>) {
  await ensureActorsDatabase(api, folder);
  const actors = api.get("actors.db");
  const sql = "INSERT INTO vaults (id, name, path, created_at, updated_at) VALUES (?, 'Mine', ?, 1, 1)";
  for (const [id, path] of Object.entries(paths)) actors.run(sql, id, path);
  adoptOwnFolders(api, folder);
  const found = actors.all<{ id: string; path: string }>("SELECT id, path FROM vaults");
  // Keyed by id, so the comparison doesn't depend on the order of the rows.
  return Object.fromEntries(found.map(({ id, path }) => [id, path]));
}

it("finds the folders of vaults that came along to another computer, and leaves those that the user has placed", async () => {
  const { api, folder } = tempUserData();
  const own = (id: string) => join(folder, "vaults-data", id);
  // vault-4 gets no folder here, so its old path has to stay. vault-3 has one, but its recorded
  // path isn't laid out like the application's own.
  for (const id of ["vault-1", "vault-2", "vault-3"]) mkdirSync(own(id), { recursive: true });
  const paths = {
    "vault-1": "/home/ada/.config/Kestrune/vaults-data/vault-1",
    "vault-2": "C:\\Users\\Ada\\AppData\\Roaming\\Kestrune\\vaults-data\\vault-2",
    "vault-3": "/media/ada/Disk/Diaries",
    "vault-4": "/home/ada/.config/Kestrune/vaults-data/vault-4",
  };
  expect(await startWithVaults(api, folder, paths)).toEqual({
    ...paths,
    "vault-1": own("vault-1"),
    "vault-2": own("vault-2"),
  });
});

it("leaves the original's folders alone in a copy, but not one that was moved to a drive", async () => {
  const { api, folder } = tempUserData();
  const original = tempUserData().folder;
  const drive = join(tempUserData().folder, "Disk");
  const paths = {
    "vault-1": join(original, "vaults-data/vault-1"),
    "vault-2": join(drive, "vaults-data/vault-2"),
  };
  // Both the recorded and the present folder exist for both vaults, so existence alone can't
  // decide between them.
  for (const [id, path] of Object.entries(paths)) {
    for (const place of [path, join(folder, "vaults-data", id)]) mkdirSync(place, { recursive: true });
  }
  expect(await startWithVaults(api, folder, paths)).toEqual({
    ...paths,
    "vault-1": join(folder, "vaults-data/vault-1"),
  });
});

it("leaves a vault on a drive that is away where it is, though its old copy is still there", async () => {
  const { api, folder } = tempUserData();
  const drive = "/media/ada/Disk/vaults-data";
  const former = "/home/ada/Kestrune/vaults-data";
  // The last one follows later: a copy takes its time.
  const paths = {
    "vault-1": join(drive, "vault-1"),
    "vault-2": join(former, "vault-2"),
    "vault-3": join(former, "vault-3"),
  };
  // vault-3 is left out on purpose and is still expected to move, because its path lies in the
  // folder of the last start.
  for (const id of ["vault-1", "vault-2"]) mkdirSync(join(folder, "vaults-data", id), { recursive: true });
  await ensureActorsDatabase(api, folder);
  // Has to be there before the adoption, which reads the last start's data folder from this row:
  // owner_type "app" and environment.appDataPath.
  addRow(api.get("actors.db"), "execution_contexts", {
    owner_type: "app",
    state_json: JSON.stringify({ environment: { appDataPath: "/home/ada/Kestrune" } }),
  });
  expect(await startWithVaults(api, folder, paths)).toEqual({
    ...paths,
    "vault-2": join(folder, "vaults-data/vault-2"),
    "vault-3": join(folder, "vaults-data/vault-3"),
  });
});

it("has agents work in the present folder, wherever theirs was", async () => {
  const { api, folder } = tempUserData();
  // The vaults are looked up before the agents, so their table must exist even though this test
  // has none.
  await ensureActorsDatabase(api, folder);
  // Creates the file and its table; without the file the adoption would skip the agents.
  await api.infra.migrationManager.migrate("agent-workspace.db", "agent-workspace");
  const record = api.infra.connectionManager.getConnection("agent-workspace.db");
  const present = join(folder, "config/agent-workspaces");
  // Row a is already in place. Row b has "agent-workspaces" twice, and what follows the last one
  // counts: vault-1/projects/7/b. Row c has backslashes, which separate names just as slashes do.
  // None of these folders is created, as the text of the path alone decides.
  for (const [workspace_id, root_path] of Object.entries({
    a: join(present, "vault-1/thread/no-project/a"),
    b: "/home/agent-workspaces/.config/Kestrune/config/agent-workspaces/vault-1/projects/7/b",
    c: "C:\\Kestrune\\config\\agent-workspaces\\vault-1\\projects\\7\\c",
  })) {
    addRow(record, "agent_workspaces", { workspace_id, root_path });
  }
  adoptOwnFolders(api, folder);
  // Sorted by id, so the rows come as a, b, c, like the list they are compared with.
  expect(record.all("SELECT root_path FROM agent_workspaces ORDER BY workspace_id")).toEqual(
    ["thread/no-project/a", "projects/7/b", "projects/7/c"].map((path) => ({
      root_path: join(present, "vault-1", path),
    })),
  );
});
