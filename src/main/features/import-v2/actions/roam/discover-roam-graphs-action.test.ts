import { expect, it } from "vitest";
import type { ActionSurface } from "../../../../../../shared/actions/action-capabilities.ts";
import type { ImportedRoamGraph } from "../../../../../../shared/imports/found-sources.ts";
import { userContext } from "../../../../database/testing/test-contexts.ts";
import { toFolderKey } from "../../orchestration/discovery/to-folder-key.ts";
import { startImportActions, VAULT } from "../testing/start-import-actions.ts";
import type { RoamDiscovery } from "./roam-discovery.ts";

const BACKUP = { hasBackup: true, latestBackupDate: "2026-01-02T03:04:05.000Z", latestBackupSize: 7 };

function imported(name: string, datastoreStatus: string): ImportedRoamGraph {
  const graphPath = `/backups/${name}`;
  const datastore = { datastoreGuid: `${name}-guid`, datastoreName: name, datastoreStatus };
  return { graphPath, graphKey: toFolderKey(graphPath), sourceUri: `${graphPath}/latest.edn`, ...datastore };
}

async function discover(
  discovery: Partial<RoamDiscovery>,
  input: object = {},
  surface: ActionSurface = "in-app",
) {
  const { registry } = await startImportActions(
    {},
    {
      sources: {
        handleRoamDiscoverGraphs: async () => ({
          backupDirectory: "/backups",
          graphs: [
            { name: "yard", path: "/backups/yard/", ...BACKUP, latestBackupFormat: "json" },
            { name: "home", path: "/backups/home", ...BACKUP, latestBackupFormat: "edn" },
            { name: "bare", path: "/backups/bare", hasBackup: false },
          ],
        }),
        handleRoamListImportedGraphs: async () => ({
          graphs: [imported("yard", "pending"), imported("old", "active")],
          errors: [],
        }),
        ...discovery,
      },
    },
  );
  const result = await registry.invoke("import.discoverRoamGraphs", input, userContext(VAULT), { surface });
  return result.success ? result.data : result;
}

it("tells which graphs lie on this machine, and which of them can still be scheduled", async () => {
  const yard = { datastoreGuid: "yard-guid", datastoreName: "yard", datastoreStatus: "pending" };
  const latestBackup = { modifiedAt: BACKUP.latestBackupDate, sizeBytes: 7 };
  expect(await discover({})).toMatchObject({
    graphs: [
      { name: "yard", importStatus: "pending", importedDatastore: yard, latestBackup },
      {
        name: "home",
        importStatus: "not-imported",
        createScheduleEligible: true,
        latestBackup: { ...latestBackup, format: "edn" },
      },
      { name: "bare", createScheduleEligible: false, latestBackup: null },
    ],
    importedGraphs: [{ graphName: "old" }, { graphName: "yard", datastore: yard }],
    counts: {
      discovered: 3,
      importable: 1,
      imported: 1,
      pending: 1,
      withoutBackups: 1,
      importedStateKnown: true,
    },
    errors: [],
  });
});

it("tells AI programs outside of no datastore that is closed to them", async () => {
  expect(await discover({}, {}, "mcp")).toMatchObject({
    graphs: [{ name: "yard", importedDatastore: null }, { name: "home" }, { name: "bare" }],
    importedGraphs: [],
  });
});

const fail = async () => {
  throw new Error("Disk gone");
};

it.each<[string, Partial<RoamDiscovery>, object]>([
  ["it fails", { handleRoamListImportedGraphs: fail }, {}],
  [
    "it reports errors",
    { handleRoamListImportedGraphs: async () => ({ graphs: [], errors: [{ message: "Disk gone" }] }) },
    {},
  ],
  ["the vault is closed to the caller", {}, { vaultId: "vault-9" }],
])("offers no graph when nobody knows what is imported, since %s", async (_, discovery, input) => {
  expect(await discover(discovery, input)).toMatchObject({
    graphs: [{ createScheduleEligible: false }, { createScheduleEligible: false }, {}],
    counts: { importable: 0, importedStateKnown: false },
    errors: [{ source: "imported-state" }],
  });
});

it.each<[string, RoamDiscovery["handleRoamDiscoverGraphs"]]>([
  ["fails", fail],
  ["finds no folder", async () => ({ graphs: [], backupDirectory: "" })],
])("reports a search that %s", async (_, handleRoamDiscoverGraphs) => {
  expect(await discover({ handleRoamDiscoverGraphs })).toMatchObject({
    graphs: [],
    errors: [{ source: "discovery" }],
  });
});
