import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { InboxEventType } from "../../../../shared/channels/inbox.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import { keepDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { addRow, tempVault } from "../../database/vault/testing/temp-vault.ts";
import { pack } from "../../features/import-v2/archives/testing/pack.ts";
import { saveSourceNotes } from "../vault/manifest/source-notes.ts";
import { addDatastore, startInbox, VAULT } from "./testing/start-inbox.ts";

/** Machines may be busy. */
const until = (look: () => unknown) => vi.waitUntil(look, { timeout: 15_000 });

const CHATGPT = pack({
  name: "conversations.json",
  content: JSON.stringify([{ title: "Tea", create_time: 1, mapping: {} }]),
});

it("imports each content once, whatever becomes of its file", async () => {
  const { end, events, imports, inbox, put, settled, start, tell } = startInbox();
  put("Tea.md", "Green tea");
  put("Tea again.md", "Green tea");
  const manager = start();
  await until(() => imports.length === 1);
  end("import-1");
  const [first] = readdirSync(inbox).filter((name) => imports[0]!.datastoreName === name.replace(".md", ""));
  await settled(manager, { "Tea.md": "imported", "Tea again.md": "imported" });

  renameSync(join(inbox, first!), join(inbox, "Renamed.md"));
  put("Copy.md", "Green tea");
  utimesSync(join(inbox, "Renamed.md"), 1, 1);
  for (const name of ["Renamed.md", "Copy.md", "Copy.md"]) tell(name);
  const duplicates = () => events.filter(([type]) => type === InboxEventType.DUPLICATE_SKIPPED).length;
  await until(() => duplicates() >= 2);
  await manager.stop();
  await start().setConfig(VAULT, {});
  expect(imports).toHaveLength(1);
  expect(imports[0]).toMatchObject({
    vaultId: VAULT,
    datasourceName: "markdown",
    importType: "auto",
    metadata: { inboxDispatched: true },
  });
});

it("unpacks an export for its import only, and again when that is tried again", async () => {
  const { deps, end, events, imports, put, settled, start } = startInbox();
  const originalSourceUri = put("ChatGPT.zip", CHATGPT);
  const manager = start();
  await settled(manager, { "ChatGPT.zip": "pending" });
  await until(() => imports.length === 1);
  const { path } = imports[0]!.source as { path: string };
  expect(readdirSync(path)).toEqual(["conversations.json"]);
  // Later on, it is to be looked for in the archive.
  expect(imports[0]!.metadata).toEqual({ inboxDispatched: true, originalSourceUri });
  end("import-1", "The disk is full");
  await settled(manager, { "ChatGPT.zip": "failed" });
  const [entry] = (await manager.getStatus(VAULT)).entries;
  expect(entry).toMatchObject({ reason: "The disk is full" });
  await until(() => !existsSync(path));

  expect(await manager.retry(VAULT, entry!.rowId)).toEqual({ retried: true });
  expect(await manager.retry(VAULT, entry!.rowId)).toEqual({ retried: false });
  await until(() => imports.length === 2);
  expect(readdirSync(path)).toEqual(["conversations.json"]);
  end("import-2");
  await settled(manager, { "ChatGPT.zip": "imported" });
  await until(() => readdirSync(join(deps.stagingRootBase, VAULT)).length === 0);
  expect(events.map(([type]) => type)).toEqual([
    InboxEventType.RUN_STARTED,
    InboxEventType.FILE_DETECTED,
    InboxEventType.IMPORT_QUEUED,
    InboxEventType.IMPORT_FAILED,
    InboxEventType.RUN_STARTED,
    InboxEventType.FILE_DETECTED,
    InboxEventType.IMPORT_QUEUED,
    InboxEventType.IMPORT_COMPLETED,
  ]);
});

it("goes on with the source that has the account of an export, be it that of an export beside it", async () => {
  const { end, imports, put, settled, start, tell, vaults } = startInbox();
  const exportOf = (user: string, title: string) =>
    pack(
      { name: "conversations.json", content: JSON.stringify([{ title, create_time: 1, mapping: {} }]) },
      { name: "user.json", content: JSON.stringify({ id: user }) },
    );
  put("May.zip", exportOf("ann", "Tea"));
  const manager = start();
  await until(() => imports.length === 1);
  put("June.zip", exportOf("ann", "Coffee"));
  put("Bob.zip", exportOf("bob", "Milk"));
  tell("June.zip");
  tell("Bob.zip");
  await until(() => imports.length === 2);
  end("import-1");
  const vault = vaults.get(VAULT)!.connect();
  const datastore = vault.get<{ _id: number }>("SELECT _id FROM datastore")!._id;
  addRow(vault, "block", { datastore, source_uid: "chatgpt_account_ann" });
  await until(() => imports.length === 3);
  end("import-3");
  end("import-2");
  await settled(manager, { "May.zip": "imported", "June.zip": "imported", "Bob.zip": "imported" });
  expect(imports.map(({ datastoreId }) => datastoreId)).toEqual([undefined, undefined, "import-1"]);
});

it("tries an export again in the source that has got its account since", async () => {
  const { begin, end, imports, put, settled, start, vaults } = startInbox();
  const putExport = (name: string) =>
    put(
      name,
      pack(
        {
          name: "conversations.json",
          content: JSON.stringify([{ title: name, create_time: 1, mapping: {} }]),
        },
        { name: "user.json", content: JSON.stringify({ id: "ann" }) },
      ),
    );
  putExport("May.zip");
  const first = start();
  await until(() => imports.length === 1);
  const vault = vaults.get(VAULT)!;
  addDatastore(vault, "import-1", "pending");
  await begin("import-1");
  await first.stop();
  end("import-1", "The application is closing");

  putExport("June.zip");
  const second = start();
  await until(() => imports.length === 2);
  end("import-2");
  await settled(second, { "May.zip": "failed", "June.zip": "imported" });
  const { _id: datastore } = vault.connect().get<{ _id: number }>("SELECT max(_id) AS _id FROM datastore")!;
  addRow(vault.connect(), "block", { datastore, source_uid: "chatgpt_account_ann" });
  const { entries } = await second.getStatus(VAULT);
  await second.retry(VAULT, entries.find(({ status }) => status === "failed")!.rowId);
  await until(() => imports.length === 3);
  expect(imports[2]).toMatchObject({ datastoreId: "import-2" });
  expect(vault.connect().all("SELECT status FROM datastore ORDER BY _id")).toEqual([
    { status: "failed" },
    { status: "active" },
  ]);
});

it("imports nothing twice by trying again what is in the vault by now", async () => {
  const { end, imports, inbox, put, settled, start, tell } = startInbox();
  put("Tea.md", "Green tea");
  const manager = start();
  await until(() => imports.length === 1);
  end("import-1", "No room");
  await settled(manager, { "Tea.md": "failed" });
  const [entry] = (await manager.getStatus(VAULT)).entries;
  put("Copy.md", "Green tea");
  tell("Copy.md");
  await until(() => imports.length === 2);
  expect(await manager.retry(VAULT, entry!.rowId)).toEqual({ retried: false });
  end("import-2");
  await settled(manager, { "Copy.md": "imported", "Tea.md": "failed" });
  expect(await manager.retry(VAULT, entry!.rowId)).toEqual({ retried: true });
  await settled(manager, { "Copy.md": "imported", "Tea.md": "imported" });
  expect([imports.length, readdirSync(inbox).length]).toEqual([2, 2]);
});

it("takes up a file that is tried again while the inbox is being tidied at a start", async () => {
  const { deps, end, imports, put, settled, start } = startInbox();
  put("Tea.md", "Green tea");
  const first = start();
  await until(() => imports.length === 1);
  end("import-1", "No room");
  await settled(first, { "Tea.md": "failed" });
  const [entry] = (await first.getStatus(VAULT)).entries;
  await first.stop();
  let retry: Promise<unknown> | undefined;
  // What was left pending is settled by then, and the folder not yet followed.
  deps.listRunningTasks = () => {
    retry ??= second.retry(VAULT, entry!.rowId);
    return [];
  };
  const second = start();
  await until(() => imports.length === 2);
  expect(await retry).toEqual({ retried: true });
});

it("says what it refuses and why, until that is put aside", async () => {
  const { inbox, imports, put, settled, start, state, tell } = startInbox();
  state.refusal = "Import queue full";
  put("Letter.md", "Dear Ada");
  put("conversations.json", "[]");
  put("Song.MP3", "la");
  put("Film.zip.crdownload", "PK");
  put(".DS_Store", "icons");
  put("Broken.zip", "PK");
  put("Program.zip", pack({ name: "README.md", content: "Install it" }, { name: "a.c" }, { name: "b.c" }));
  symlinkSync("/etc/passwd", join(inbox, "link.md"));
  mkdirSync(join(inbox, "folder.md"));
  const manager = start();
  const refused = {
    "conversations.json": "unsupported",
    "Broken.zip": "unsupported",
    "Program.zip": "unsupported",
  };
  await settled(manager, { ...refused, "Song.MP3": "unsupported", "Letter.md": "failed" });
  // What isn't listed may come last.
  await until(async () => (await manager.getStatus(VAULT)).counts.pending === 0);
  const { counts, entries } = await manager.getStatus(VAULT);
  expect(counts).toEqual({ pending: 0, imported: 0, duplicate: 0, unsupported: 5, failed: 1 });
  const find = (name: string) => entries.find(({ path }) => path === join(inbox, name))!;
  expect(find("Letter.md").reason).toBe("Import launch failed: Import queue full");
  expect(find("Song.MP3").reason).toBe('unsupported extension ".mp3"');
  expect(await manager.dismiss(VAULT, find("Letter.md").rowId)).toEqual({ dismissed: false });
  expect(await manager.dismiss(VAULT, find("Song.MP3").rowId)).toEqual({ dismissed: true });
  for (const name of ["Letter.PART", "Picture.xyz"]) {
    put(name, name);
    tell(name);
  }
  await settled(manager, { ...refused, "Letter.md": "failed", "Picture.xyz": "unsupported" });
  expect(imports).toEqual([]);
});

it("imports an archive of one kind, and leaves to a person what holds several or is one part", async () => {
  const { imports, inbox, put, settled, start } = startInbox();
  const mail = {
    name: "Mail/INBOX",
    content: "From ann@example.org Mon Jan  1 10:00:00 2024\nSubject: Tea\n\nHi\n",
  };
  const photos = [{ name: "a.jpg" }, { name: "b.jpg" }];
  put("Mail.zip", pack(mail, ...photos));
  put("All.zip", pack(mail, { name: "Work.ics", content: "BEGIN:VCALENDAR" }));
  put("projects-000.zip", pack({ name: "projects/p.json", content: "{}" }));
  await settled(start(), {
    "Mail.zip": "pending",
    "All.zip": "unsupported",
    "projects-000.zip": "unsupported",
  });
  await until(() => imports.length === 1);
  // Tried again, it is only found there.
  const originalSourceUri = join(inbox, "Mail.zip/Mail/INBOX");
  expect(imports).toMatchObject([
    {
      datasourceName: "mbox",
      metadata: { originalSourceUri, leftOut: [{ name: "Mail.zip", fileCount: 2 }] },
    },
  ]);
});

it("gives a transcript to its importer in a folder of its own", async () => {
  const { folder, imports, inbox, put, start } = startInbox();
  put("Weekly.txt", "Ann Lee  0:03\nShall we begin?\n");
  start();
  await until(() => imports.length === 1);
  const [{ datasourceName, datastoreName, metadata, source } = {}] = imports;
  expect([datasourceName, datastoreName]).toEqual(["otter", "Weekly"]);
  expect(metadata).toMatchObject({ originalSourceUri: join(inbox, "Weekly.txt") });
  expect(source).toEqual({ type: "directory", path: expect.stringContaining(join(folder, "staging")) });
  expect(readdirSync((source as { path: string }).path)).toEqual(["Weekly.txt"]);
});

it("settles after a restart what was under way", async () => {
  const { begin, deps, end, imports, put, settled, start, vaults } = startInbox();
  const names = ["Running.md", "Done.md", "Cut off.md", "Fatal.md", "Never begun.md"];
  for (const name of names) put(name, name);
  const first = start();
  await until(() => imports.length === 5);
  const importOf = (name: string) =>
    `import-${imports.findIndex(({ datastoreName }) => `${datastoreName}.md` === name) + 1}`;
  const vault = vaults.get(VAULT)!;
  addDatastore(vault, importOf("Done.md"), "active");
  addDatastore(vault, importOf("Cut off.md"), "pending");
  // It ended the application before there was anything in the vault.
  await begin(importOf("Fatal.md"));
  await first.stop();
  deps.isImportRunning = (importId) => importId === importOf("Running.md");
  mkdirSync(join(deps.stagingRootBase, VAULT, "b".repeat(64)), { recursive: true });

  const second = start();
  const isCutOff = { "Cut off.md": "failed", "Fatal.md": "failed" };
  const settledNow = { ...isCutOff, "Done.md": "imported", "Never begun.md": "pending" };
  await settled(second, { ...settledNow, "Running.md": "pending" });
  await until(() => imports.length === 6);
  expect(readdirSync(join(deps.stagingRootBase, VAULT))).toEqual([]);
  end(importOf("Running.md"));
  await settled(second, { ...settledNow, "Running.md": "imported" });

  const { entries } = await second.getStatus(VAULT);
  const { rowId } = entries.find(({ path }) => path.endsWith("Cut off.md"))!;
  expect(await second.retry(VAULT, rowId)).toEqual({ retried: true });
  await until(() => imports.length === 7);
  // It goes on in the datastore that was left incomplete.
  expect(imports[6]).toMatchObject({ datastoreName: "Cut off", datastoreId: importOf("Cut off.md") });
  end("import-7");
  await settled(second, { ...settledNow, "Running.md": "imported", "Cut off.md": "imported" });
});

it("ends each task that was left running as its file's row tells, also while the inbox is off", async () => {
  const { configs, deps, end, events, imports, put, start, tasks } = startInbox();
  for (const name of ["Done.md", "Failed.md", "Waiting.md", "Running.md"]) put(name, name);
  const first = start();
  await until(() => imports.length === 4);
  const importOf = (name: string) =>
    `import-${imports.findIndex(({ datastoreName }) => datastoreName === name) + 1}`;
  end(importOf("Done"));
  end(importOf("Failed"), "No room");
  const ends = () => events.filter(([type]) => /completed|failed/.test(type));
  await until(() => ends().length === 2);
  await first.stop();

  for (const [type, { correlationId, artifactPath }] of events.splice(0)) {
    if (type !== InboxEventType.RUN_STARTED) continue;
    const summary = basename(artifactPath as string);
    tasks.push({ correlation: correlationId as string, summary, vault_id: "1a" });
  }
  tasks.push({ correlation: "of another vault", summary: "Old.md", vault_id: null });
  configs.set(VAULT, { ...configs.get(VAULT)!, enabled: false });
  deps.isImportRunning = (importId) => importId === importOf("Running");
  start();
  await until(() => ends().length === 3);
  const told = ends().map(([type, { artifactName, reason }]) => [artifactName, reason ?? type]);
  expect(Object.fromEntries(told)).toEqual({
    "Done.md": InboxEventType.IMPORT_COMPLETED,
    "Failed.md": "No room",
    "Waiting.md": "interrupted",
  });
});

it("has no more than 50 files imported at once, and lets go of the others when it is switched off", async () => {
  const { end, imports, put, settled, start } = startInbox();
  const names = Array.from({ length: 60 }, (_, index) => `${index}.md`);
  for (const name of names) put(name, name);
  const manager = start();
  await until(() => imports.length === 50);
  end("import-1");
  await until(() => imports.length === 51);
  await manager.setConfig(VAULT, { enabled: false });
  // Their ends are noted all the same.
  end("import-2", "No room");
  await until(async () => (await manager.getStatus(VAULT)).counts.failed === 1);
  expect(imports).toHaveLength(51);
  await manager.setConfig(VAULT, { enabled: true });
  for (const index of names.keys()) {
    await until(() => imports.length > index);
    if (index > 1) end(`import-${index + 1}`);
  }
  const failed = `${imports[1]!.datastoreName}.md`;
  await settled(
    manager,
    Object.fromEntries(names.map((name) => [name, name === failed ? "failed" : "imported"])),
  );
});

it("finds what nobody tells of, and reads nothing twice for it", async () => {
  const { deps, end, events, imports, inbox, publish, put, settled, start } = startInbox();
  const reads: unknown[] = [];
  const { threads } = deps;
  deps.lookIntervalMs = 20;
  deps.threads = {
    run: (...task: Parameters<typeof threads.run>) => {
      if (task[0] === "hashFile") reads.push(task[1]);
      return threads.run(...task);
    },
  } as typeof threads;
  deps.createFileWatcher = () => ({
    async watch(virtualPath: string) {
      const error = "System limit for number of file watchers reached";
      publish(SSEventType.FILESYSTEM_WATCHER_ERROR, { virtualPath, error, path: inbox });
    },
    unwatch: async () => {},
    close: async () => {},
  });
  const manager = start();
  await until(async () => (await manager.getStatus(VAULT)).isUnreported);
  expect(await manager.getStatus(VAULT)).toMatchObject({ isWatching: false, problem: null });
  put("Tea.md", "Green tea");
  await until(() => imports.length === 1);
  put("Copy.md", "Green tea");
  await until(() => reads.length === 2);
  end("import-1");
  await settled(manager, { "Tea.md": "imported", "Copy.md": "imported" });
  const isTold = () => events.filter(([type]) => type === InboxEventType.DUPLICATE_SKIPPED).length;
  await until(isTold);
  await setTimeout(10 * deps.lookIntervalMs);
  expect([isTold(), reads.length, imports.length]).toEqual([1, 2, 1]);

  // A drive that comes back.
  renameSync(inbox, `${inbox}, unplugged`);
  renameSync(dirname(inbox), `${dirname(inbox)}, unplugged`);
  await until(async () => (await manager.getStatus(VAULT)).problem !== null);
  renameSync(`${dirname(inbox)}, unplugged`, dirname(inbox));
  await until(async () => (await manager.getStatus(VAULT)).problem === null);
});

it("follows the selected vault alone, and only as long as its inbox is on", async () => {
  const { configs, deps, folder, imports, publish, put, select, start, tell } = startInbox("vault-2b");
  const manager = start();
  const isWatching = async (vaultId: string) => (await manager.getStatus(vaultId)).isWatching;
  await until(() => isWatching(VAULT));
  select("vault-2b");
  await until(async () => !(await isWatching(VAULT)));
  put("Tea.md", "Tea");
  tell("Tea.md");
  await manager.setConfig("vault-2b", { enabled: true });
  expect(await isWatching("vault-2b")).toBe(true);

  const downloads = join(folder, "downloads");
  await manager.setConfig("vault-2b", { folderPath: `${downloads}/` });
  expect([downloads, dirname(downloads)].map((folder) => manager.isInbox(folder))).toEqual([true, false]);
  writeFileSync(join(downloads, "Coffee.md"), "Coffee");
  tell("Coffee.md");
  tell("below/Coffee.md", `system://${downloads}`);
  tell("Coffee.md", `system://${downloads}`);
  await until(() => imports.length > 0);
  await expect(manager.setConfig("vault-2b", { folderPath: "downloads" })).rejects.toThrow("whole path");

  publish(VaultEventType.VAULT_DELETED, { vaultId: "vault-2b" });
  await until(async () => !(await isWatching("vault-2b")));
  expect(configs.get(VAULT)).toMatchObject({ enabled: true });
  expect(imports.map(({ datastoreName }) => datastoreName)).toEqual(["Coffee"]);
  expect(existsSync(join(deps.stagingRootBase, "vault-2b"))).toBe(false);
});

it.each([
  ["there is a file in its place", (inbox: string) => writeFileSync(inbox, "")],
  ["the vault's drive is away", (inbox: string) => rmSync(dirname(inbox), { recursive: true })],
  ["the vault's folder is locked", (inbox: string) => rmSync(join(dirname(inbox), "vault-metadata.json"))],
])("tells why an inbox can't be followed: %s", async (_reason, prevent) => {
  const { inbox, start } = startInbox();
  rmSync(inbox, { recursive: true });
  prevent(inbox);
  const listVault = () => existsSync(dirname(inbox)) && readdirSync(dirname(inbox));
  const before = listVault();
  const manager = start();
  await until(async () => (await manager.getStatus(VAULT)).problem !== null);
  expect(await manager.getStatus(VAULT)).toMatchObject({
    enabled: true,
    isWatching: false,
    folderPath: inbox,
  });
  expect(listVault()).toEqual(before);
});

it("imports nothing again while its vault can still be rebuilt", async () => {
  const { imports, inbox, put, settled, start, vaults } = startInbox();
  const { connect, path } = vaults.get(VAULT)!;
  mkdirSync(join(path, "datastores/tea"), { recursive: true });
  const lost = tempVault();
  const source = { guid: "tea", source_uri: join(inbox, "Tea.md"), ctime: Date.now() + 60_000 };
  addRow(lost, "datastore", { ...source, datasource: addRow(lost, "datasource", {}) });
  await saveSourceNotes(path, lost);
  keepDatastoreFolders(connect(), ["tea"]);
  for (const name of ["Tea.md", "Tea (1).md"]) put(name, "Green tea");
  put("New.md", "Black tea");
  await settled(start(), { "Tea.md": "imported", "Tea (1).md": "imported", "New.md": "pending" });
  expect(imports).toHaveLength(1);
});

it("leaves its vault alone while that is being rebuilt, and goes on then", async () => {
  const { imports, put, start, state } = startInbox();
  const manager = start();
  put("first.md", "First");
  await until(() => imports.length === 1);
  state.isRebuilding = true;
  await manager.renew(VAULT);
  put("second.md", "Second");
  expect(await manager.getStatus(VAULT)).toMatchObject({ isWatching: false, counts: { failed: 0 } });
  expect(imports).toHaveLength(1);
  state.isRebuilding = false;
  await manager.renew(VAULT);
  await until(() => imports.length === 2);
});

it("says when its folder is gone", async () => {
  const { inbox, start } = startInbox();
  const manager = start();
  await until(async () => (await manager.getStatus(VAULT)).isWatching);
  renameSync(inbox, `${inbox}, unplugged`);
  expect(await manager.getStatus(VAULT)).toMatchObject({
    isWatching: false,
    problem: expect.stringContaining("ENOENT"),
  });
  renameSync(`${inbox}, unplugged`, inbox);
  expect(await manager.getStatus(VAULT)).toMatchObject({ isWatching: true, problem: null });
});

it("leaves alone what is still being written", async () => {
  const { deps, imports, put, start, tell } = startInbox();
  deps.stabilityMs = 200;
  put("Tea.md", "Gre");
  const writing = setInterval(() => put("Tea.md", `Green ${Math.random()}`), 20);
  const manager = start();
  await until(async () => (await manager.getStatus(VAULT)).isWatching);
  await setTimeout(3 * deps.stabilityMs);
  clearInterval(writing);
  expect(imports).toEqual([]);
  put("Tea.md", "Green tea");
  tell("Tea.md");
  await until(() => imports.length === 1);
});

it("stops while it still reads files, and begins them anew at the next start", async () => {
  const { imports, put, settled, start, deps } = startInbox();
  const { threads } = deps;
  for (const name of ["a.md", "b.md", "c.md"]) put(name, name);
  const reading = Promise.withResolvers<void>();
  deps.threads = {
    run: (_name: string, _input: unknown, signal: AbortSignal) =>
      new Promise((_, reject) => {
        reading.resolve();
        if (signal.aborted) reject(signal.reason);
        signal.addEventListener("abort", () => reject(signal.reason));
      }),
  } as unknown as typeof threads;
  const first = start();
  await reading.promise;
  await first.stop();
  deps.threads = threads;
  await settled(start(), { "a.md": "pending", "b.md": "pending", "c.md": "pending" });
  await until(() => imports.length === 3);
});

it("finds a file again that is renamed while it waits for its import", async () => {
  const { end, imports, inbox, put, settled, start } = startInbox();
  put("Tea.md", "Green tea");
  const manager = start();
  await until(() => imports.length === 1);
  renameSync(join(inbox, "Tea.md"), join(inbox, "Green.md"));
  end("import-1", "Import source no longer exists");
  await until(() => imports.length === 2);
  end("import-2");
  await settled(manager, { "Green.md": "imported" });
});

it("counts all files that wait, also those for whose import there is no room yet", async () => {
  const { end, imports, put, start } = startInbox();
  for (let index = 0; index < 60; index += 1) put(`${index}.md`, `${index}`);
  const manager = start();
  const count = async () => (await manager.getStatus(VAULT)).counts;
  await until(() => imports.length === 50);
  expect(await count()).toMatchObject({ pending: 60, imported: 0 });
  end("import-1");
  await until(() => imports.length === 51);
  expect(await count()).toMatchObject({ pending: 59, imported: 1 });
});

it("has files tried again as soon as there is room for them, however many they are", async () => {
  const { end, imports, put, settled, start, state } = startInbox();
  const names = Array.from({ length: 60 }, (_, index) => `${index}.md`);
  for (const name of names) put(name, name);
  state.refusal = "Import queue full";
  const manager = start();
  await settled(manager, Object.fromEntries(names.map((name) => [name, "failed"])));
  state.refusal = "";
  for (const { rowId } of (await manager.getStatus(VAULT)).entries) await manager.retry(VAULT, rowId);
  await until(() => imports.length === 50);
  for (const index of names.keys()) {
    await until(() => imports.length > index);
    end(`import-${index + 1}`);
  }
  await settled(manager, Object.fromEntries(names.map((name) => [name, "imported"])));
});

it("leaves alone what is known, also once its source is deleted and the vault moved to another drive", async () => {
  const { end, folder, imports, inbox, publish, put, settled, start, vaults } = startInbox();
  for (const name of ["Clinic.md", "Clinic (1).md"]) put(name, "Dear Ada");
  put("Cancelled.md", "No more");
  put("Song.mp3", "la");
  const first = start();
  await until(() => imports.length === 2);
  for (const [index, { datastoreName }] of imports.entries()) {
    end(`import-${index + 1}`, datastoreName === "Cancelled" ? "Import cancelled" : undefined);
  }
  const imported = { "Clinic.md": "imported", "Clinic (1).md": "imported" };
  await settled(first, { ...imported, "Cancelled.md": "failed", "Song.mp3": "unsupported" });
  const { entries } = await first.getStatus(VAULT);
  await first.dismiss(VAULT, entries.find(({ path }) => path.endsWith("Song.mp3"))!.rowId);

  const vault = vaults.get(VAULT)!;
  vault.connect().run("DELETE FROM datastore");
  const drive = join(folder, "drive");
  const moved = join(drive, "Inbox");
  cpSync(dirname(inbox), drive, { recursive: true });
  for (const name of readdirSync(moved)) {
    const writtenSeconds = statSync(join(inbox, name)).mtimeMs / 1000;
    utimesSync(join(moved, name), 0, 2 * Math.floor(writtenSeconds / 2));
  }
  vaults.set(VAULT, { ...vault, path: drive });
  publish(VaultEventType.VAULT_MOVED, { vaultId: VAULT });
  const isSettled = async () => {
    const { entries: present } = await first.getStatus(VAULT);
    return present.length === 3 && present.every(({ path }) => dirname(path) === moved);
  };
  await until(isSettled);
  await first.stop();
  writeFileSync(join(moved, "New.md"), "Dear Bob");
  await settled(start(), { ...imported, "Cancelled.md": "failed", "New.md": "pending" });
  expect(imports).toHaveLength(3);
});

it("knows a copy again whose source came and went while the inbox was off", async () => {
  const { deps, end, imports, put, settled, start, vaults } = startInbox();
  const { settledResults: reads } = vi.spyOn(deps.threads, "run").mock;
  for (const name of ["Clinic.md", "Clinic (1).md"]) put(name, "Dear Ada");
  const manager = start();
  await until(() => imports.length === 1 && reads.filter(({ type }) => type === "fulfilled").length === 2);
  await manager.setConfig(VAULT, { enabled: false });
  end("import-1");
  await settled(manager, { "Clinic.md": "imported", "Clinic (1).md": "imported" });
  vaults.get(VAULT)!.connect().run("DELETE FROM datastore");
  put("New.md", "Dear Bob");
  await manager.setConfig(VAULT, { enabled: true });
  await until(() => imports.length > 1);
  expect(imports.map(({ datastoreName }) => datastoreName)).toEqual([
    expect.stringContaining("Clinic"),
    "New",
  ]);
});

it("moves with its vault", async () => {
  const { folder, imports, inbox, publish, start, vaults } = startInbox();
  const manager = start();
  await until(async () => (await manager.getStatus(VAULT)).isWatching);
  const elsewhere = join(folder, "elsewhere");
  renameSync(dirname(inbox), elsewhere);
  writeFileSync(join(elsewhere, "Inbox", "Tea.md"), "Green tea");
  vaults.set(VAULT, { ...vaults.get(VAULT)!, path: elsewhere });
  publish(VaultEventType.VAULT_MOVED, { vaultId: VAULT });
  await until(() => imports.length === 1);
});
