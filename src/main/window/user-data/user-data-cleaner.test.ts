/*
 * Runs the real UserDataCleaner against a temporary installation with vaults, a scheduler and a
 * database folder, and then looks at what is left on disk and in the tables. Each test gets a new
 * installation from beforeEach, in which most databases are only empty files, as their deletion
 * needs no content. The tests go from single categories to vaults and on to clearing everything,
 * where a category that can't go must keep the others from being touched. Triggers, directories in
 * place of files and rejecting mocks bring about the failures.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { CLEAR_DATA_CATEGORIES } from "../../../../shared/user-data/clear-data-categories.ts";
import { NAMELESS_USER } from "../../../../shared/user-data/nameless-user.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { setAsideDatabase } from "../../database/set-aside-database.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { AppStorageAdapter } from "../../filesystem/adapters/app-storage-adapter.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { noteRunningExport } from "../../services/export/runs/running-exports.ts";
import { SettingsService } from "../../services/settings/settings-service.ts";
import { bindServices } from "../../services/testing/bind-services.ts";
import { startVaults } from "../../services/vault/testing/start-vaults.ts";
import { UserDataCleaner } from "./user-data-cleaner.ts";

/**
 * Kept in alphabetical order, because the listing of the folder is compared with it entry by
 * entry.
 */
const DATABASES = [
  "agent-receipts.db",
  "agent-workspace.db",
  "eventstore.db",
  "jobs.db",
  "memory.db",
  "secrets.db",
  "session.db",
  "settings.db",
];

let installation: Awaited<ReturnType<typeof startVaults>>;
const cleaner = new UserDataCleaner();
const clear = (...categories: string[]) => cleaner.clearUserData({ categories });
const inConfig = (...path: string[]) => join(installation.appDataPath, "config", ...path);
/**
 * Names of the databases still on disk, without actors.db and the files beside it. A damaged copy
 * counts under the name of its database, so secrets.db is missing from the answer only when the
 * copy is gone too.
 */
const databases = () => {
  const names = readdirSync(inConfig("database")).filter((name) => !name.startsWith("actors.db"));
  return [...new Set(names.map((name) => name.replace(/\.damaged-.*/, "")))];
};
const actors = () => installation.api.get("actors.db");

/**
 * An empty file is enough wherever only its existence matters.
 */
function write(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "");
}

beforeEach(async () => {
  installation = await startVaults();
  const { appDataPath, vaults } = installation;
  // These variables point the application's path lookups at the temporary folder instead of a real
  // installation.
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", appDataPath);
  const files = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
  files.vfs.registerProvider("app", new AppStorageAdapter(appDataPath));
  // Takes the place of the shutdown that precedes clearing everything; here it only has to close
  // the connections, so that the database files can go.
  const run = () => installation.api.infra.connectionManager.closeAllConnections();
  bindServices({ FileSystemInfra: { ...files, vaultService: vaults }, RuntimeShutdownBarrier: { run } });
  for (const name of DATABASES) write(inConfig("database", name));
  // An earlier one that was damaged.
  setAsideDatabase(inConfig("database", "secrets.db"));
  write(inConfig("database", "secrets.db"));
});
afterEach(() => void vi.unstubAllEnvs());

describe("clearing by category", () => {
  it.each([
    ["agents", ["agent-receipts.db", "agent-workspace.db", "jobs.db", "memory.db"]],
    ["userProfile", ["session.db"]],
    ["activityLog", ["eventstore.db"]],
    ["secretsAndTokens", ["secrets.db"]],
  ])("deletes the databases of the category and no other: %s", async (category, deleted) => {
    // The category is named twice and an unknown one stands between: the result must still have a
    // single entry.
    const answer = await clear(category, "everything", category);
    expect(answer).toMatchObject({ success: true, restartRequired: true });
    expect(Object.keys(answer.results)).toEqual([category]);
    expect(databases()).toEqual(DATABASES.filter((name) => !deleted.includes(name)));
    // The files are gone by now, and deleting what doesn't exist must count as success.
    expect(await clear(category)).toMatchObject({ success: true });
  });

  it("has the assistant begin anew once its data is gone", async () => {
    // The mock looks at the folder at the moment it is called: agents that began anew while
    // memory.db was still there would take up the old data again.
    const restartAgents = vi.fn(async () => expect(databases()).not.toContain("memory.db"));
    bindServices({ AgentRestart: { restartAgents } });
    await clear("agents");
    expect(restartAgents).toHaveBeenCalledOnce();
  });

  it("leaves no word of conversations among the events", async () => {
    const { connectionManager, migrationManager } = installation.api.infra;
    // Until now eventstore.db is an empty file; the migration gives it the tables that the rows
    // below need.
    await migrationManager.migrate("eventstore.db", "eventstore");
    const events = connectionManager.getConnection("eventstore.db");
    addRow(events, "events", {
      seq: 1,
      id: "1",
      type: "agent.execution.started",
      data: '{"prompt":"a secret"}',
    });
    // An event of another kind, which has to survive: clearing the agents empties the event store
    // only in part.
    addRow(events, "events", { seq: 2, id: "2", type: "import.started" });
    addRow(events, "operations", { correlation: "1", type: "agent.execution" });
    expect(await clear("agents")).toMatchObject({ success: true });
    expect(events.all("SELECT seq FROM events")).toEqual([{ seq: 2 }]);
    expect(events.all("SELECT * FROM operations")).toEqual([]);
    // SQLite may leave the bytes of deleted rows in the file, where no query shows them. Therefore
    // the file itself is searched for the prompt's text.
    expect(readFileSync(events.raw.name).includes("secret")).toBe(false);
  });

  it("deletes the rows of the category and no other", async () => {
    // One agent of the user's and one that belongs to the system; only the first may go.
    addRow(actors(), "agents", { id: "own", is_system: 0 });
    addRow(actors(), "agents", { id: "helper", is_system: 1 });
    // The same tables hold rows of agents and of people, told apart by owner_type. Those of "own"
    // must go, those of anna and ben must stay.
    for (const [id, type] of [
      ["own", "agent"],
      ["anna", "user"],
      ["ben", "user"],
    ] as const) {
      addRow(actors(), "execution_contexts", { id, owner_type: type, owner_id: id });
      addRow(actors(), "prompts", { id, owner_type: type, owner_id: id });
    }
    const idsIn = (table: string) =>
      actors()
        .all<{ id: string }>(`SELECT id FROM ${table} ORDER BY id`)
        .map(({ id }) => id);

    write(inConfig("agent-workspaces", "chat-1", "uploaded.pdf"));
    const { results } = await clear("agents");
    expect(existsSync(inConfig("agent-workspaces"))).toBe(false);
    // Exactly one prompt belongs to an agent. The number of agents is left open, so that the test
    // doesn't depend on how many the installation brings along.
    expect(results.agents?.details).toMatchObject({
      agentsDeleted: expect.any(Number),
      agentPromptsDeleted: 1,
    });
    expect(idsIn("agents")).toContain("helper");
    expect(idsIn("agents")).not.toContain("own");
    expect(idsIn("execution_contexts")).toEqual(["anna", "ben"]);
    expect(idsIn("users")).toEqual(["anna", "ben"]);
  });

  it("takes a person's name, mail address and photo, and leaves all that hangs on the user", async () => {
    addRow(actors(), "agents", { id: "own", instructions: "Rhyme.", owner_id: "anna" });
    addRow(actors(), "user_settings", { id: "settings", user_id: "anna", feature_flags: '{"switch":false}' });
    await installation.create("Letters");
    // Reads three tables at once as a cross product: one row in each gives 1 × 1 × 1 = 1 row, and
    // a change in any of them changes the result.
    const hanging = () => actors().all("SELECT * FROM agents, user_settings, vaults");
    const before = hanging();
    // Has no WHERE, so ben gets a photo as well. That he still has it in the end shows that only
    // the active user's row was emptied.
    actors().run("UPDATE users SET profile_image_path = 'photo.png', onboarded = 1");
    for (const user of ["anna", "ben"]) write(inConfig("profiles", user, "photo.png"));

    expect(await clear("userProfile")).toMatchObject({ success: true });
    expect(actors().all("SELECT * FROM users ORDER BY id")).toMatchObject([
      { id: "anna", active: 1, onboarded: 1, ...NAMELESS_USER, profile_image_path: null },
      { id: "ben", email: "ben@localhost", profile_image_path: "photo.png" },
    ]);
    // With an empty table the product would be empty before and after, and the comparison below
    // would prove nothing.
    expect(before).toHaveLength(1);
    expect(hanging()).toEqual(before);
    expect(readdirSync(inConfig("profiles"))).toEqual(["ben"]);
  });

  it("deletes settings with all that was allowed, and forgets nothing that was forbidden", async () => {
    const settings = new SettingsService();
    // A spending limit restricts the assistant, so it has to outlive the reset, while an ordinary
    // setting such as renderAliases goes.
    const limits = { dailyMaxUsd: 5, maxCostUsd: null };
    settings.setGlobalSetting("assistantSpendingLimits", limits);
    settings.setGlobalSetting("renderAliases", false);
    addRow(actors(), "user_settings", {
      user_id: "anna",
      feature_flags: '{"embedding-enabled":true,"mcp-bridge-enabled":false}',
      preferences: '{"embedding-left-out":["diary"],"color-mode":"dark"}',
    });
    // One policy of each kind: "allow" is a permission and is dropped, while "block" and "confirm"
    // restrict and stay.
    const policies = '{"export":"allow","delete":"block","read":"confirm"}';
    addRow(actors(), "agents", { id: "connection", autonomy_memory: null, action_policies: policies });
    // Policies that are no valid JSON can't be sorted into allowed and forbidden. They must stay
    // as they are, without failing the category, while the grants beside them still go.
    addRow(actors(), "agents", { id: "damaged", autonomy_memory: '{"export":{}}', action_policies: "{" });
    const consents = ["external-agent/consents.json", "augmentation/egress-consent.json"].map((name) =>
      inConfig(name),
    );
    consents.forEach(write);
    const readConsentsAnew = vi.fn(async () => {});
    const removeProjectAgentById = vi.fn(async () => {});
    bindServices({ AugmentationSubsystem: { readConsentsAnew }, AgentService: { removeProjectAgentById } });

    expect(await clear("settingsAndPreferences")).toMatchObject({ success: true, restartRequired: true });
    expect(new SettingsService().getAllGlobalSettings()).toEqual({ assistantSpendingLimits: limits });
    expect(
      readdirSync(inConfig("database")).filter((name) => /^settings.*(reset|damaged)/.test(name)),
    ).toEqual([]);
    // The flag that was on is forgotten and the one that was off is kept. Of the preferences, the
    // list of what is left out of embedding stays and the colour mode goes.
    expect(actors().all("SELECT feature_flags, preferences FROM user_settings")).toEqual([
      { feature_flags: '{"mcp-bridge-enabled":false}', preferences: '{"embedding-left-out":["diary"]}' },
    ]);
    const rights = "SELECT autonomy_memory AS grants, action_policies AS policies FROM agents ORDER BY id";
    expect(actors().all(rights)).toEqual([
      { grants: null, policies: '{"delete":"block","read":"confirm"}' },
      { grants: null, policies: "{" },
    ]);
    expect(consents.map(existsSync)).toEqual([false, false]);
    // Deleting the consent files isn't enough while the application runs, as it may hold the
    // consents in memory; so it has to read them again.
    expect(readConsentsAnew).toHaveBeenCalledOnce();
    // Called for each agent whose rights were reset, the one with damaged policies included.
    expect(removeProjectAgentById.mock.calls).toEqual([["connection"], ["damaged"]]);
  });

  it("says which category could not be cleared, and clears the others", async () => {
    const secrets = inConfig("database/secrets.db");
    // Takes unlink from the actual module, so that a mock of node:fs/promises would not get in the
    // way.
    const { unlink } = await vi.importActual<typeof import("node:fs/promises")>("node:fs/promises");
    await unlink(secrets);
    // A directory under the database's name makes unlink fail, as an open file would on Windows.
    mkdirSync(secrets);
    write(`${secrets}-wal`);
    const { success, results } = await clear("settingsAndPreferences", "secretsAndTokens");
    expect(success).toBe(false);
    // The results follow the cleaner's own order, not that of the request, which named the
    // settings first.
    expect(Object.keys(results)).toEqual(["secretsAndTokens", "settingsAndPreferences"]);
    expect(results).toMatchObject({
      secretsAndTokens: {
        success: false,
        error: expect.stringContaining("secrets.db"),
        details: { secretsDbFilesDeleted: [], secretsDbDeleteNote: expect.stringContaining("File locked") },
      },
      settingsAndPreferences: { success: true },
    });
    // The log is deleted only after its database, so a database that stays keeps it.
    expect(existsSync(`${secrets}-wal`)).toBe(true);
  });

  it("lets nothing begin by itself after a failure, until the application is closed", async () => {
    // The first stop fails on purpose; the jobs must be stopped all the same, as one failure may
    // not keep the others from being tried.
    const stop = vi.fn(async () => Promise.reject(new Error("busy")));
    const stopJobs = vi.fn(async () => {});
    bindServices({ InboxSubsystem: { getManager: () => ({ stop }) }, AugmentationSubsystem: { stopJobs } });
    const { scheduler } = installation;
    scheduler.add("mails", "vault-1");
    // Makes every update of users fail. By then session.db is already deleted, which is why a
    // restart is still asked for after the failure.
    actors().run("CREATE TRIGGER keep BEFORE UPDATE ON users BEGIN SELECT raise(ABORT, 'no'); END");
    expect(await clear("userProfile")).toMatchObject({ success: false, restartRequired: true });
    expect([...scheduler.blocked]).toEqual(["mails"]);
    expect(stop).toHaveBeenCalledOnce();
    expect(stopJobs).toHaveBeenCalledOnce();
  });

  it("empties caches without a restart, but leaves what is still in use", async () => {
    const clearHttpCache = vi.fn();
    const window = { isDestroyed: () => false, page: { clearHttpCache } };
    providePlatformShell({ windows: { all: () => [window] } } as unknown as Shell);
    const { id } = await installation.create("One");
    // In order: a file that an import still waits for, one left by an earlier run, and one written
    // since the application started.
    const [awaited, ofEarlierRun, ofThisRun] = ["awaited.sqlite", "imports/mail.mbox", "new.png"].map(
      (name) => inConfig("temp", name),
    ) as [string, string, string];
    // This row in the vault's database is what marks the first file as still needed.
    addRow(installation.api.vault(id), "tempdb_registration", { import_id: "1", tempdb_path: awaited });
    for (const path of [awaited, ofEarlierRun]) write(path);
    await setTimeout(20);
    // Sets the start of the process to now, so the files above seem to come from an earlier run.
    // The pauses on both sides keep the file times clearly apart from that start.
    vi.spyOn(performance, "timeOrigin", "get").mockReturnValue(Date.now());
    await setTimeout(20);
    write(ofThisRun);

    const answer = await clear("cacheAndTemp");
    expect(answer).toMatchObject({ success: true, restartRequired: false });
    expect(answer.results.cacheAndTemp?.details).toMatchObject({
      directoriesDeleted: 1,
      directoriesSkipped: 1,
    });
    expect(clearHttpCache).toHaveBeenCalledOnce();
    // Only the leftover of the earlier run is gone: the first file is old but registered, the last
    // one belongs to this run.
    expect([awaited, ofEarlierRun, ofThisRun].map(existsSync)).toEqual([true, false, true]);
  });

  it("refuses what is no request, and does nothing for unknown categories", async () => {
    // Includes an object with the key 0, which resembles an array but is none.
    for (const request of [
      undefined,
      null,
      "agents",
      { categories: "agents" },
      { categories: { 0: "agents" } },
    ]) {
      // The failure is reported under agents whatever was sent, since no category could be read
      // from the request.
      expect(await cleaner.clearUserData(request)).toEqual({
        success: false,
        results: { agents: { success: false, error: "Invalid request: categories must be an array" } },
      });
    }
    expect(await clear("everything")).toEqual({ success: true, results: {}, restartRequired: false });
    // Entries that aren't text are passed over like unknown names, even an array that contains a
    // valid one.
    expect(await cleaner.clearUserData({ categories: [null, {}, ["agents"]] })).toMatchObject({
      results: {},
    });
    expect(databases()).toEqual(DATABASES);
  });
});

describe("clearing vaults", () => {
  // Answers for the data folder first and the database second, so [true, true] is a vault with
  // nothing missing.
  const isThere = ({ dataPath, databasePath }: { dataPath: string; databasePath: string }) =>
    [dataPath, databasePath].map((path) => existsSync(path));

  it("deletes all of them with their folders, also after an interrupted deletion", async () => {
    const { create, vaults } = installation;
    const one = await create("One");
    const two = await create("Two");
    write(join(one.dataPath, "datastores/a/events/1/blocks.csv"));
    // Keeps the vaults' rows from being deleted. The data folders go earlier, so both vaults stay
    // on the list without their folders, as after an interrupted deletion.
    actors().run("CREATE TRIGGER keep BEFORE DELETE ON vaults BEGIN SELECT raise(ABORT, 'no'); END");
    expect(await clear("vaults")).toMatchObject({ success: false, restartRequired: false });
    expect(await vaults.getVaultIds()).toHaveLength(2);

    actors().run("DROP TRIGGER keep");
    // The second run finds the folders missing and must finish nevertheless.
    expect(await clear("vaults")).toMatchObject({ success: true, restartRequired: true });
    expect(await vaults.getVaultIds()).toEqual([]);
    expect([one, two].map(isThere)).toEqual([
      [false, false],
      [false, false],
    ]);
  });

  it("deletes those that were taken off the list, and no other folder beside them", async () => {
    const { appDataPath, create, subsystem, vaults } = installation;
    const removed = await create("Removed");
    // Takes the vault off the list but leaves its files, so that only the search through the
    // folders can find it.
    await subsystem.handleDeleteVault({ vaultId: removed.id, deleteFiles: false });
    // Has a data folder and no database, but its name is a valid vault id, so it counts as a
    // vault. "My notes" below has no such name and must stay.
    const withoutDatabase = join(appDataPath, "vaults-data/vault-f0");
    const other = join(appDataPath, "vaults-data/My notes");
    for (const folder of [removed.dataPath, withoutDatabase, other]) {
      write(join(folder, "datastores/a/events/1/blocks.csv"));
    }
    expect(isThere(removed)).toEqual([true, true]);
    const answer = await clear("vaults");
    expect(answer).toMatchObject({ success: true, restartRequired: true });
    expect(answer.results.vaults?.details?.deletedVaults).toEqual(
      expect.arrayContaining([removed.id, "vault-f0"]),
    );
    expect(isThere(removed)).toEqual([false, false]);
    expect([withoutDatabase, other].map((path) => existsSync(path))).toEqual([false, true]);
    // Collects the ids passed to the callback, to show that the deletion of an unlisted vault is
    // passed on as well.
    const forgotten: string[] = [];
    await subsystem.forgetDeletedVaults(async (vaultId) => void forgotten.push(vaultId));
    expect(forgotten).toContain(removed.id);
    expect(await vaults.getVaultIds()).toEqual([]);
  });

  it("deletes none when one lies in a folder of the user, is being filled or exported", async () => {
    const { create, scheduler } = installation;
    const own = await create("Own");
    // True for the first attempt only, so the second refusal below must come from the scheduler.
    const isImportingInto = vi.fn().mockReturnValueOnce(true).mockReturnValue(false);
    bindServices({ ImportV2Subsystem: { isImportingInto } });
    expect((await clear("vaults")).results.vaults?.error).toContain("Own (import-running)");
    // The task has to be both assigned to the vault and executing; a task that merely waits would
    // not keep the vault.
    scheduler.add("mails", own.id);
    scheduler.executing.add("mails");
    expect((await clear("vaults")).results.vaults?.error).toContain("Own (import-running)");
    scheduler.executing.clear();
    const sources = [{ datastoreGuid: "notes", datastoreName: "Notes" }];
    // Returns the function that ends the export. It is called before the next part, so that "Own"
    // has no obstacle left and "Moved" alone is refused.
    const end = noteRunningExport({ vaultId: own.id, name: "Notes", sources });
    expect((await clear("vaults")).results.vaults?.error).toContain("“Notes” is being exported");
    end();

    const moved = await create("Moved", join(tempFolder(), "Vault"));
    // With all categories chosen, one vault that can't go blocks the rest as well: agents names
    // vaults as the cause, and neither vaults nor databases are touched.
    const answer = await clear(...CLEAR_DATA_CATEGORIES);
    expect(answer).toMatchObject({ success: false, restartRequired: false });
    expect(answer.results).toMatchObject({
      vaults: {
        error: "Vaults that can't be deleted: Moved (unowned-or-relocated-path)",
        details: { selectAll: true, failedVaults: [{ vaultId: moved.id }] },
      },
      agents: { success: false, details: { selectAll: true, blockedBy: "vaults" } },
    });
    expect([own, moved].map(isThere)).toEqual([
      [true, true],
      [true, true],
    ]);
    expect(databases()).toEqual(DATABASES);
  });
});

describe("clearing everything", () => {
  it("leaves nothing of the application's data", async () => {
    const { create, appDataPath } = installation;
    const { dataPath } = await create("One");
    const forgetPages = vi.fn();
    providePlatformShell({ application: { forgetPages } } as unknown as Shell);
    const answer = await clear(...CLEAR_DATA_CATEGORIES);
    expect(answer).toMatchObject({ success: true, restartRequired: true });
    expect(forgetPages).toHaveBeenCalledOnce();
    expect(Object.keys(answer.results)).toEqual([...CLEAR_DATA_CATEGORIES]);
    // The details consist of selectAll alone: the folder goes as a whole, without a report for
    // each database.
    expect(answer.results.agents).toEqual({ success: true, details: { selectAll: true } });
    expect(existsSync(dataPath)).toBe(false);
    // The folder for vaults may remain, but the vault's own folder in it is gone, as checked
    // above.
    expect(readdirSync(appDataPath)).toEqual(["vaults-data"]);
  });

  it("touches nothing when the application's folder is only a link", async () => {
    const { create, appDataPath } = installation;
    const { dataPath } = await create("One");
    // The real folder is moved away and a link put in its place, so the paths still work but lead
    // out of the application's folder.
    const elsewhere = join(tempFolder(), "config");
    renameSync(join(appDataPath, "config"), elsewhere);
    symlinkSync(elsewhere, join(appDataPath, "config"));
    const answer = await clear(...CLEAR_DATA_CATEGORIES);
    expect(answer).toMatchObject({ success: false, restartRequired: false });
    expect(answer.results.agents?.error).toContain("a link to a folder elsewhere");
    // The vault is still there, so the link was noticed before the vaults were deleted and not
    // only when the folder's turn came.
    expect(existsSync(dataPath)).toBe(true);
    expect(databases()).toEqual(DATABASES);
  });

  it("asks for a restart when it fails after the vaults are gone", async () => {
    // The shutdown fails at a point where the vaults are already deleted. The application then
    // runs without data it still knows of, so the restart is due despite the failure.
    bindServices({ RuntimeShutdownBarrier: { run: async () => Promise.reject(new Error("busy")) } });
    expect(await clear(...CLEAR_DATA_CATEGORIES)).toMatchObject({
      success: false,
      restartRequired: true,
      results: { vaults: { success: true }, agents: { success: false, error: "Select All failed: busy" } },
    });
    // The databases must not be deleted when the shutdown that should release them has failed.
    expect(existsSync(inConfig("database"))).toBe(true);
  });
});
