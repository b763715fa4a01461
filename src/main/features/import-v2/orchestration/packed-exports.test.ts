/*
 * Runs whole imports through a started subsystem, with archives and folders written to disk as
 * their sources. A test sends a request, lets `outcomeOf` wait for the end, then reads the vault
 * by SQL and looks into the folders where an import could leave something. `started` and `tempDir`
 * are set anew before each test, and the helpers read them when called. The last test cuts an
 * import off by a shutdown and has a second subsystem finish it.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { type PackedFile, pack } from "../archives/testing/pack.ts";
import { ImportV2Subsystem } from "./import-v2-subsystem.ts";
import { startImports } from "./testing/start-imports.ts";

/**
 * An upper bound only: a poll ends as soon as its condition holds.
 */
const PATIENCE = { timeout: 30_000 };

let started: Awaited<ReturnType<typeof startImports>>;
let tempDir: string;
beforeEach(async () => {
  tempDir = tempFolder();
  started = await startImports({ tempDir });
});

/**
 * Keeps the given name, also one without an ending, and gives the full path, which a test can
 * extend by a folder inside the archive.
 */
function packed(name: string, ...files: PackedFile[]): string {
  const path = join(tempFolder(), name);
  writeFileSync(path, pack(...files));
  return path;
}

/**
 * `values` is spread last, so a `source` in it replaces the whole file source. Tests that bring
 * their own therefore pass "" as the path.
 */
const request = (path: string, values: Partial<ImportInput> = {}): ImportInput => ({
  datasourceName: "markdown",
  datastoreName: "Notes",
  datastoreDescription: "",
  importType: "manual",
  source: { type: "file", path, name: "", size: 0 },
  ...values,
});

/**
 * Gives the closing event as a pair of type and payload, for a failed import as well, so a test
 * has to check the type itself.
 */
async function outcomeOf(answer: ImportAcknowledgment) {
  expect(answer).toMatchObject({ accepted: true });
  const find = () =>
    started.events.find(
      ([type, { importId }]) => importId === answer.importId && /^\w+:v2:(?:completed|failed)$/.test(type),
    );
  // Matches types such as "import:v2:completed" or "update:v2:failed", but not what the same
  // import reports on its way.
  await expect.poll(find, PATIENCE).toBeTruthy();
  // The event alone isn't enough: what follows, such as an update or a look at the leftovers,
  // needs the import to have let go of the vault.
  await expect.poll(() => started.imports.isImportingInto("1a"), PATIENCE).toBe(false);
  return find()!;
}

/**
 * Has no ORDER BY, so tests with several different titles sort them or compare the number only.
 */
const titles = () =>
  started
    .vault()
    .all<{ content: string }>("SELECT content FROM block WHERE is_entry = 1")
    .map(({ content }) => content);

/** Whatever an import has written beside the vault's own files. */
const leftovers = () =>
  [tempDir, join(started.vaultPath, ".import-staging")].flatMap((folder) =>
    existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith("import-")) : [],
  );

it("imports an archive as the folder that it holds, again and again, and keeps nothing of it", async () => {
  const path = packed(
    "Notes.zip",
    { name: "a/Tea.md", content: "Green" },
    { name: "a/Jam.md", content: "Red" },
  );
  const { imports, vault } = started;
  const answer = await imports.handleStartImport(request(path));
  expect((await outcomeOf(answer))[0]).toBe("import:v2:completed");
  expect(titles()).toHaveLength(2);
  expect(leftovers()).toEqual([]);
  // An update finds it there, and the history names it.
  expect(vault().get("SELECT source_uri FROM datastore")).toEqual({ source_uri: path });

  // The same path now holds Tea again, Pie as a new note and no Jam. The update adds Pie, doesn't
  // double Tea and keeps Jam, which makes three.
  writeFileSync(path, pack({ name: "a/Tea.md", content: "Green" }, { name: "a/Pie.md", content: "Apple" }));
  // The id of the first import is also the guid of the datastore that it made.
  const update = await imports.handleStartImport(request(path, { datastoreId: answer.importId }));
  expect((await outcomeOf(update))[0]).toBe("update:v2:completed");
  expect(titles().sort()).toEqual(["Jam", "Pie", "Tea"]);
});

it("takes a single member of an archive", async () => {
  const path = packed(
    "Notes.zip",
    { name: "a/Tea.md", content: "Green" },
    { name: "b/Jam.md", content: "Red" },
  );
  // This path doesn't exist on disk. It runs through the archive to its folder "b", so Jam comes
  // in and Tea stays out.
  await outcomeOf(await started.imports.handleStartImport(request(join(path, "b"))));
  expect(titles()).toHaveLength(1);
});

it("takes only the records out of a download of everything, also of one without an ending", async () => {
  const path = packed(
    "takeout",
    { name: "Photos/Tea.jpg", isEncrypted: true },
    { name: "Contacts/All.vcf", content: "BEGIN:VCARD\nVERSION:3.0\nFN:Ann\nEND:VCARD\n" },
  );
  // First the whole download, then just one folder in it. Neither request has a datastoreId, so
  // both are new imports and Ann is there twice.
  for (const place of [path, join(path, "Contacts")]) {
    const datasourceName = "vcf-contacts";
    const answer = await started.imports.handleStartImport(request(place, { datasourceName }));
    expect((await outcomeOf(answer))[0]).toBe("import:v2:completed");
  }
  expect(titles()).toEqual(["Ann", "Ann"]);
});

it("puts together what one export came in, packed or not, and keeps nothing of it", async () => {
  const conversation = { uuid: "c", name: "Tea", created_at: "2024-05-01T10:00:00Z", chat_messages: [] };
  const conversations = { name: "conversations.json", content: JSON.stringify([conversation]) };
  const unpacked = join(tempFolder(), "projects-000");
  mkdirSync(join(unpacked, "projects"), { recursive: true });
  const menu = { uuid: "m", filename: "Menu.md", content: "Green", created_at: "2024-05-01T10:00:00Z" };
  const project = { uuid: "p", name: "Tea house", docs: [menu] };
  writeFileSync(join(unpacked, "projects/p.json"), JSON.stringify(project));
  // One part is still a zip, the other a plain folder, and both go into a single import.
  const paths = [packed("conversations-000.zip", conversations), unpacked];
  const source = { type: "files" as const, files: paths.map((path) => ({ path, name: "", size: 0 })) };
  const answer = await started.imports.handleStartImport(request("", { datasourceName: "claude", source }));
  expect((await outcomeOf(answer))[0]).toBe("import:v2:completed");
  // "Tea" is the conversation and "Menu.md" the project's document. The project's own name, "Tea
  // house", doesn't become an entry.
  expect(titles().sort()).toEqual(["Menu.md", "Tea"]);
  expect(leftovers()).toEqual([]);
  // The folder is the user's own, so clearing up after the import must not reach it.
  expect(existsSync(join(unpacked, "projects/p.json"))).toBe(true);
});

it("takes an archive among the attachments of an export as it is", async () => {
  const folder = tempFolder();
  const conversation = { id: "c", title: "Tea", create_time: 1, mapping: {} };
  writeFileSync(join(folder, "conversations.json"), JSON.stringify([conversation]));
  // The member is encrypted, yet the import completes: the zip counts as an attachment here and
  // not as a part of the export to unpack.
  writeFileSync(join(folder, "file-a.zip"), pack({ name: "a.txt", isEncrypted: true }));
  const files = readdirSync(folder).map((name) => ({ path: join(folder, name), name, size: 0 }));
  const values = { datasourceName: "chatgpt", source: { type: "files" as const, files } };
  const answer = await started.imports.handleStartImport(request("", values));
  expect((await outcomeOf(answer))[0]).toBe("import:v2:completed");
  expect(titles()).toEqual(["Tea"]);
});

it("says why an archive can't be imported, and keeps nothing of it", async () => {
  // The member's name climbs out of the folder that it would be unpacked into.
  const path = packed("Notes.zip", { name: "../Tea.md", content: "Green" });
  const [type, { error }] = await outcomeOf(await started.imports.handleStartImport(request(path)));
  expect([type, error]).toMatchObject([
    "import:v2:failed",
    { message: /^"Notes.zip" would write files elsewhere/ },
  ]);
  expect(leftovers()).toEqual([]);
  expect(started.vault().all("SELECT 1 FROM datastore")).toEqual([]);
});

/**
 * The amounts here and in the conversation below matter: the last test has to see the import
 * pending and stop it before it is done, which a tiny one might not allow.
 */
const notes = Array.from({ length: 200 }, (_, index) => ({
  name: `${index}.md`,
  content: "Tea\n\n".repeat(20),
}));
const toMessage = (text: string, index: number) => ({ uuid: `m${index}`, sender: "human", text });
const conversation = {
  uuid: "c",
  name: "Tea",
  created_at: "2024-05-01T10:00:00Z",
  chat_messages: Array.from({ length: 400 }, (_, index) => toMessage("Green", index)),
};
const project = {
  uuid: "p",
  name: "Tea house",
  docs: [{ uuid: "m", filename: "Menu.md", content: "Green", created_at: "2024-05-01T10:00:00Z" }],
};

// The 200 notes make 200 entries. The other case makes two, the conversation and the project's one
// document, however many messages there are.
it.each([
  { datasourceName: "markdown", archives: { "Notes.zip": notes }, entryCount: 200 },
  {
    datasourceName: "claude",
    archives: {
      "conversations-000.zip": [{ name: "conversations.json", content: JSON.stringify([conversation]) }],
      "projects-000.zip": [{ name: "projects/p.json", content: JSON.stringify(project) }],
    },
    entryCount: 2,
  },
])(
  "unpacks again what a first import for $datasourceName came in when that was cut off",
  async ({ datasourceName, archives, entryCount }) => {
    const files = Object.entries(archives).map(([name, content]) => ({
      path: packed(name, ...content),
      name,
      size: 0,
    }));
    // Covers both shapes of a source, since the retry has to find the archives again from either.
    const source: ImportInput["source"] =
      files.length === 1 ? { type: "file", ...files[0]! } : { type: "files", files };
    // Handed in with the first request only. The retry isn't given it again, yet the end has to
    // tell of it.
    const leftOut = [{ name: "All.zip", reason: "Photos stay out.", fileCount: 7 }];
    const { eventBus, events, imports, vault } = started;
    const answer = await imports.handleStartImport(
      request("", { datasourceName, source, metadata: { leftOut } }),
    );
    const state = () => vault().all<{ status: string }>("SELECT status FROM datastore")[0]?.status;
    // Polls every millisecond, as the pending state may be over before a slower poll looks.
    await expect.poll(state, { ...PATIENCE, interval: 1 }).toBe("pending");
    await imports.shutdown();
    // A shutdown must not settle the import as failed or done, or nothing would be left to retry.
    expect(state()).toBe("pending");

    // Takes the same event bus, so `events` goes on collecting, and later the same `tempDir`,
    // where `leftovers` looks.
    const next = new ImportV2Subsystem(eventBus);
    // Registered before the first step that can fail, so the second subsystem is shut down in that
    // case too.
    onTestFinished(() => next.shutdown());
    await next.initialize({ tempDir });
    const retry = await next.retryInterruptedImport(answer.importId, { triggeredBy: "user" });
    expect(retry).toMatchObject({ ok: true });
    await expect.poll(state, PATIENCE).toBe("active");
    expect(titles()).toHaveLength(entryCount);
    // Polled, since the datastore may turn active before the unpacked files are gone.
    await expect.poll(leftovers, PATIENCE).toEqual([]);
    // As the first result would have told.
    const findEnd = () => events.find(([type]) => /^\w+:v2:completed$/.test(type))?.[1];
    // Seven is the `fileCount` of the one archive left out, not the number of archives.
    await expect.poll(findEnd, PATIENCE).toMatchObject({ statistics: { leftOut: { files: 7 } } });
  },
);
