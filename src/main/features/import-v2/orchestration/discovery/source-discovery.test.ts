/*
 * Runs the discovery of Roam graphs and browser profiles on real files below the home folder that
 * `startSchedules` provides, and the listing of imported sources on datastores added to its vault.
 * `started` is replaced before each test, so no files or datastores are shared through it. `write`
 * gives files a fixed content and time, which lets the tests expect exact sizes and dates.
 */
import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { ActiveImport } from "../active-import.ts";
import { startSchedules, VAULT } from "../schedules/testing/start-schedules.ts";
import { listBrowserCandidates } from "./browser-candidates.ts";
import { getRoamLocalAssetsBasePath } from "./roam-local-assets.ts";
import { SourceDiscovery } from "./source-discovery.ts";
import { localSourceFiles } from "./testing/local-source-files.ts";

let started: Awaited<ReturnType<typeof startSchedules>>;

beforeEach(async () => {
  started = await startSchedules();
});

/**
 * `utimesSync` counts in seconds: 1,700,000,000 is 2023-11-14T22:13:20Z, and each day takes off
 * 86,400. A negative `daysOld` makes a file newer than that. The content `text` is four bytes
 * long, hence the expected size of 4.
 */
function write(path: string, daysOld = 0): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "text");
  const time = 1_700_000_000 - daysOld * 86_400;
  utimesSync(path, time, time);
}

describe("the graphs of Roam on this machine", () => {
  const discover = () => started.discovery.discoverRoamGraphs();

  it("are listed by name, each with its latest backup", async () => {
    const { backups } = started;
    write(join(backups, "beta", "old.EDN"), 1);
    write(join(backups, "beta", "new.msgpack"));
    // A day newer than `new.msgpack`, yet not the latest backup, because `.csv` isn't among the
    // backup formats.
    write(join(backups, "beta", "newer.csv"), -1);
    // The ending in capitals must still be recognised and reported as `edn`.
    write(join(backups, "Alpha", "only.EDN"));
    write(join(backups, "gamma", "table.csv"));
    // A file beside the graph folders, which must not be listed as a graph.
    write(join(backups, "notes.edn"));
    const found = { hasBackup: true, latestBackupSize: 4, latestBackupDate: "2023-11-14T22:13:20.000Z" };
    expect(await discover()).toEqual({
      backupDirectory: backups,
      graphs: [
        { name: "Alpha", path: join(backups, "Alpha"), ...found, latestBackupFormat: "edn" },
        { name: "beta", path: join(backups, "beta"), ...found, latestBackupFormat: "msgpack" },
        { name: "gamma", path: join(backups, "gamma"), hasBackup: false },
      ],
    });
  });

  it("are none without Roam", async () => {
    expect(await discover()).toEqual({ backupDirectory: started.backups, graphs: [] });
  });

  // The second path has backslashes and no date, and must give its name on every platform. The
  // third has nothing between the prefix and the ending, so the fallback name is expected.
  it.each([
    ["/roam/backup-work-2023-05-06-07-08-09.edn", "work"],
    ["C:\\roam\\work.MSGPACK", "work"],
    ["/roam/backup-.edn", "Unknown Graph"],
  ])("are named by a backup as well: %s", (path, name) => {
    expect(started.discovery.roamDiscoveryService.extractGraphNameFromPath(path)).toBe(name);
  });
});

describe("browser profiles", () => {
  it("are found with their bookmarks, also where a browser can't be inspected", async () => {
    const data = join(started.home, "data");
    const chrome = join(data, "google-chrome");
    // Written before `Profile 2` but expected after it: the numbers in the names count as numbers,
    // where sorting by letters would put 10 first.
    write(join(chrome, "Profile 10", "Bookmarks"));
    write(join(chrome, "Profile 2", "AccountBookmarks"));
    // The only file of this profile is an encrypted one, so the profile is still listed, but with
    // a warning and the status `encrypted-only`.
    write(join(chrome, "Default", "EncryptedBookmarks2"));
    // Holds a `Bookmarks` file but is no profile. `toMatchObject` compares the length of arrays
    // too, so listing it would fail the test.
    write(join(chrome, "Crash Reports", "Bookmarks"));
    // Opera's bookmarks lie directly in its root, which is why the profile path and the user data
    // path are expected to be equal.
    write(join(data, "opera", "Bookmarks"));
    // A file where the folder of a browser is expected. Reading it as a folder fails with ENOTDIR,
    // which must end up in `errors` and leave the other browsers' profiles in place.
    write(join(data, "vivaldi"));
    const candidates = listBrowserCandidates(localSourceFiles(started.home), "linux");
    const { profiles, searchedRoots, errors } =
      await started.discovery.chromiumBookmarkDiscoveryService.discoverProfiles({ candidates });
    expect(profiles).toMatchObject([
      {
        browserId: "chrome",
        profileName: "Default",
        status: "encrypted-only",
        encryptedOnly: true,
        warnings: [expect.stringContaining("clear-text bookmark files were not found")],
      },
      { profileName: "Profile 2", status: "supported", hasAccountBookmarks: true, warnings: [] },
      { profileName: "Profile 10", hasClearTextBookmarks: true, hasAccountBookmarks: false },
      { browserId: "opera", profilePath: join(data, "opera"), userDataPath: join(data, "opera") },
    ]);
    // Roots count as searched whether or not they exist; this test creates only three of them.
    expect(searchedRoots).toHaveLength(13);
    expect(errors).toEqual([
      { rootPath: join(data, "vivaldi"), message: expect.stringContaining("ENOTDIR") },
    ]);
  });

  it("lie in different places on Windows", () => {
    // Two different base folders show which one each browser uses: Chrome Canary the local one,
    // Opera the roaming one.
    const files = { getOsHomeUserPath: () => "/ann", getOsAppDataPath: () => "/ann/roaming" };
    const candidates = listBrowserCandidates(files, "win32", { LOCALAPPDATA: "/ann/local" });
    const roots = Object.fromEntries(candidates.map(({ id, rootPath }) => [id, rootPath]));
    expect(roots).toMatchObject({
      "chrome-canary": "/ann/local/Google/Chrome SxS/User Data",
      opera: "/ann/roaming/Opera Software/Opera Stable",
    });
  });
});

describe("what a vault holds already", () => {
  const graph = (name: string) => join(started.backups, name);

  // Sets just the fields that the listing reads, hence the cast. The vault id `1a` has to match
  // `VAULT` once both have gone through `toVaultId`.
  function running(importId: string, datasourceName: string, path: string): ActiveImport {
    const source = { type: "file", path, name: "", size: 1 };
    const input = { vaultId: "1a", datasourceName, datastoreName: importId, source };
    return { importId, input } as unknown as ActiveImport;
  }

  it("are its datastores and what is being imported, one for each folder", async () => {
    const source_domain = "roam-research";
    const addGraph = (guid: string, name: string, status = "active") =>
      started.addDatastore(guid, { source_domain, status, source_uri: join(graph(name), "backup.edn") });
    // This graph is also being imported below, from another file in the same folder. The datastore
    // must win, so the expected guid is `work` and not `again`.
    addGraph("work", "work");
    addGraph("gone", "gone", "deleted");
    // Left out as a failure that brought nothing in, whereas the graph that is still being deleted
    // stays in the list.
    addGraph("vain", "vain", "failed");
    addGraph("going", "going", "deleting");
    started.addDatastore("bookmarks", { source_domain: "chromium-bookmarks", source_uri: "/chrome/Default" });
    const imports = [
      running("again", "roam", join(graph("work"), "newer.msgpack")),
      running("first", "roam-research", join(graph("home"), "backup.edn")),
      running("other", "chatgpt", join(graph("chat"), "backup.edn")),
    ];
    const files = localSourceFiles(started.home);
    // Built here rather than taken from `started`, so that it sees these three imports. The one
    // from `chatgpt` must be ignored, since it isn't a datasource of Roam.
    const discovery = new SourceDiscovery({ files, logger: started.logger, listImports: () => imports });
    const { graphs, errors } = await discovery.answerImportedRoamGraphs({ vaultId: VAULT });
    expect(errors).toEqual([]);
    // The order is that of the datastore names: the import in the folder `home` is called `first`
    // and so comes before `going`.
    expect(graphs.map(({ graphPath, ...datastore }) => [graphPath, datastore.datastoreGuid])).toEqual([
      [graph("home"), "first"],
      [graph("going"), "going"],
      [graph("work"), "work"],
    ]);
    // A missing request counts as an empty one, which asks about the active vault.
    expect(await discovery.answerImportedBookmarkProfiles(undefined)).toMatchObject({
      profiles: [{ profilePath: "/chrome/Default", datastoreGuid: "bookmarks", datastoreStatus: "active" }],
    });
  });

  it("is not told without access, but why", async () => {
    const ask = (request: unknown) => started.discovery.answerImportedRoamGraphs(request);
    const refusal = (message: string) => ({ graphs: [], errors: [{ message }] });
    expect(await ask({ vaultId: "vault-9" })).toEqual(refusal('No access to vault "vault-9"'));
    // A number fails the schema, so the message comes from Zod before any vault is opened.
    expect(await ask({ vaultId: 9 })).toEqual(refusal(expect.stringContaining("expected string")));
    started.activeVault.id = null;
    expect(await ask({})).toEqual(refusal("No active vault selected"));
  });
});

// `USERPROFILE` stands in when `HOME` is missing. Windows looks at `APPDATA` alone, so a home
// folder doesn't help there, and a platform that isn't handled gives null.
it.each([
  ["darwin", { HOME: "/ann" }, "/ann/Library/Application Support/Roam Research/local-graph-uploads"],
  ["linux", { USERPROFILE: "/ann" }, "/ann/.config/Roam Research/local-graph-uploads"],
  ["win32", { HOME: "/ann" }, null],
  ["aix", { HOME: "/ann" }, null],
] as const)("knows where Roam keeps its files on %s", (platform, environment, path) => {
  expect(getRoamLocalAssetsBasePath(platform, environment)).toBe(path);
});
