/*
 * Checks that a first launch hands vaults without an owner to the user it creates.
 */
import { expect, it } from "vitest";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { setupFirstLaunch } from "./first-launch.ts";
import { tempUserData } from "./testing/temp-user-data.ts";

it("leaves the vaults of a deleted profile to the new user", async () => {
  const { api, folder } = tempUserData();
  await ensureActorsDatabase(api, folder);
  const actors = api.get("actors.db");
  // The owner is left out and so is NULL, which is what the setup looks for. The creation time of
  // 1 sorts this vault first.
  actors.run(
    "INSERT INTO vaults (id, name, path, active, created_at, updated_at) VALUES ('vault-1', 'Old', '/old', 1, 1, 1)",
  );
  const { defaultUser, defaultVault } = await setupFirstLaunch(api, folder, "New");
  const owner_id = defaultUser?.id;
  // The old vault goes from active 1 to 0, so only the new one is active.
  expect(actors.all("SELECT id, owner_id, active FROM vaults ORDER BY created_at")).toEqual([
    { id: "vault-1", owner_id, active: 0 },
    { id: defaultVault?.id, owner_id, active: 1 },
  ]);
});
