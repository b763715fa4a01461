/*
 * Checks requireVaultFolder against real temporary folders and a real vault database. Each case
 * builds a vault with tempVaultPlace, changes what lies in the folder or what the database
 * recorded, and awaits either silence or the advice to connect or unlock the drive. The cases
 * follow the branches of the check: manifest first, then known sources, then the traces of earlier
 * imports, and apart from these the folder that the application makes itself.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { DatabaseAPI } from "../../database/database-api.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { noteFolderMarked } from "../vaults/folder-traces.ts";
import { requireVaultFolder } from "./require-vault-folder.ts";

const ID = "vault-1a";

/** A vault whose database knows of one source, called "mail". */
async function tempVaultPlace({ status = "active", source_domain = "mail", isMarked = true }) {
  const vaultsBasePath = join(tempFolder(), "config/vaults");
  mkdirSync(join(vaultsBasePath, ID), { recursive: true });
  const api = new DatabaseAPI(appContext(), tempInfrastructure({ vaultsBasePath }));
  await initializeVaultDatabase(api, ID);
  addRow(api.vault(ID), "datasource", { _id: 1 });
  addRow(api.vault(ID), "datastore", { guid: "mail", datasource: 1, status, source_domain });
  // The mark is kept with the database, not in the folder, so it outlasts a folder that is
  // unplugged.
  if (isMarked) noteFolderMarked(api.vault(ID));
  const databasePath = api.infra.connectionManager.getDatabasePath(`${ID}.db`);
  return { id: ID, path: tempFolder(), databasePath };
}

it.each([
  ["the vault's manifest", { manifest: ID }, true],
  ["a source that the vault knows", { folder: "datastores/mail" }, true],
  ["nothing", {}, false],
  ["the manifest of another vault", { manifest: "vault-2b" }, false],
  ["a source of another vault", { folder: "datastores/photos" }, false],
])("a chosen folder with %s", async (_, { manifest, folder = "" }: Record<string, string>, isThere) => {
  // Without a folder name, join gives the place itself, so the call changes nothing there.
  const place = await tempVaultPlace({});
  mkdirSync(join(place.path, folder), { recursive: true });
  if (manifest) writeFileSync(join(place.path, "vault-metadata.json"), JSON.stringify({ vaultId: manifest }));
  const found = requireVaultFolder(place);
  if (isThere) return expect(found).resolves.toBeUndefined();
  await expect(found).rejects.toThrow(
    `The vault's folder is no longer there: ${place.path}. If it is on a drive or encrypted, connect or unlock it and try again.`,
  );
});

// With neither manifest nor sources in the folder, only the database can decide. A failed source
// or one of the domain "project" doesn't count as an import, so the first two pass. The third is
// refused for its mark alone, the fourth for its active "mail" source alone.
it("may be empty where nothing was ever imported, until it has had a manifest", async () => {
  await requireVaultFolder(await tempVaultPlace({ status: "failed", isMarked: false }));
  await requireVaultFolder(await tempVaultPlace({ source_domain: "project", isMarked: false }));
  await expect(requireVaultFolder(await tempVaultPlace({ status: "failed" }))).rejects.toThrow("unlock it");
  await expect(requireVaultFolder(await tempVaultPlace({ isMarked: false }))).rejects.toThrow("unlock it");
});

// The path must equal the one derived from the database's path, as the check compares strings.
// Then it suffices that the folder exists: this one stays empty although the vault is marked and
// has an import.
it("needs no mark when the application has made it", async () => {
  const place = await tempVaultPlace({});
  const path = join(place.databasePath, "../../../../vaults-data", ID);
  await expect(requireVaultFolder({ ...place, path })).rejects.toThrow("unlock it");
  mkdirSync(path, { recursive: true });
  await requireVaultFolder({ ...place, path });
});
