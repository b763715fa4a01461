import {
  appendFileSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
} from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createRawDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import { deleteDatastoreMetadataPre } from "../../../../services/datastore/deletion/worker-deletion-steps.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import {
  createTestVault,
  importInThread,
  runInThread,
  type TestVault,
} from "../../pipeline/testing/import-worker-run.ts";
import { ClaudeCodeLocalPluginV2 } from "../claude-code-local/claude-code-local-plugin-v2.ts";
import { buildLocalAiTypeContainerSourceUid } from "./blocks/source-uids.ts";
import { LocalAiSyncMetadataKeys } from "./sync/sync-metadata-keys.ts";
import { sessionLog, writeHome } from "./testing/session-log.ts";

const ID = "claude-code-local";
const CAT = "projects/-work-pets/cat.jsonl";
const DOG = "projects/-work-pets/dog.jsonl";

async function importPets() {
  const vault = await createTestVault();
  const home = join(vault.folder, ".claude");
  writeHome(home, {
    [CAT]: sessionLog("cat", ["Draw a cat", "Here is **a cat**"]),
    [DOG]: sessionLog("dog", ["Draw a dog", "Here is a dog"]),
    "CLAUDE.md": "# Rules\n\nBe kind to animals.",
    "skills/paint/SKILL.md": "---\nname: Painting\ndescription: Paints pets\n---\nUse a brush.",
    "skills/paint/colours.json": '{"red": true}',
    "skills/paint/cat.png": "\x89PNG\r\n\x1A\n\0\0\0\rIHDR",
  });
  const { datastoreGuid } = await importInThread(vault, ID, home);
  const again = async () => {
    const { blocksAdded, blocksModified, blocksDeleted } = (
      await importInThread(vault, ID, home, datastoreGuid)
    ).statistics.activity;
    return { blocksAdded, blocksModified, blocksDeleted };
  };
  return { vault, home, datastoreGuid: datastoreGuid!, again };
}

const NOTHING = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };

/** The blocks below the root, each behind the one that it lies in. */
function outline({ client }: TestVault): string[] {
  const rows = client.db.all<{ line: string }>(
    `WITH RECURSIVE part (id, line) AS (
       SELECT _id, content FROM block WHERE container IS NULL
       UNION ALL SELECT block._id, part.line || ' / ' || content FROM part JOIN block ON block.container = part.id
     ) SELECT line FROM part ORDER BY line`,
  );
  return rows.map(({ line }) => line.replace(/^Claude Code \/ /, ""));
}

it("brings what an assistant keeps into the vault, and finds nothing new in it the next time", async () => {
  const { vault, again } = await importPets();
  expect(outline(vault)).toEqual([
    "Claude Code",
    "Accounts",
    "Agents",
    "Commands",
    "Conversations",
    "Conversations / Draw a cat",
    "Conversations / Draw a cat / Draw a cat",
    "Conversations / Draw a cat / Here is **a cat**",
    "Conversations / Draw a cat / Here is **a cat** / Here is **a cat**",
    "Conversations / Draw a dog",
    "Conversations / Draw a dog / Draw a dog",
    "Conversations / Draw a dog / Here is a dog",
    "Conversations / Draw a dog / Here is a dog / Here is a dog",
    "Instructions and settings",
    "Instructions and settings / CLAUDE.md",
    "Instructions and settings / CLAUDE.md / # Rules",
    "Instructions and settings / CLAUDE.md / Be kind to animals.",
    "Skills",
    "Skills / Painting",
    "Skills / Painting / SKILL.md",
    "Skills / Painting / SKILL.md / ---\nname: Painting\ndescription: Paints pets\n---",
    "Skills / Painting / SKILL.md / Use a brush.",
    "Skills / Painting / cat.png",
    "Skills / Painting / colours.json",
    'Skills / Painting / colours.json / ```json\n{"red": true}\n```',
  ]);
  expect(await again()).toEqual(NOTHING);
});

it("takes a copy of what somebody wrote for no newer than the original", async () => {
  const { vault, home, again } = await importPets();
  const readTimes = () =>
    vault.client.db.all(
      `SELECT ctime, mtime FROM block WHERE metadata ->> '$.processed_data.blockType' LIKE 'artifact_%'`,
    );
  const before = readTimes();
  expect(before.length).toBeGreaterThan(5);
  for (const name of ["CLAUDE.md", "skills/paint/SKILL.md"]) utimesSync(join(home, name), 9, 9);
  expect(await again()).toEqual(NOTHING);
  expect(readTimes()).toEqual(before);
});

it("reads a log on that is being written to, and loses only the line that is not finished", async () => {
  const { vault, home, datastoreGuid, again } = await importPets();
  const [, line = ""] = sessionLog("cat", ["", "And a kitten"]).split("\n");
  appendFileSync(join(home, CAT), line.slice(0, -20));
  const source = { type: "directory", path: home } as const;
  const { messages } = await runInThread(
    vault,
    { datasourceName: ID, source, datastoreId: datastoreGuid },
    ({ type }, port) => {
      if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
    },
  );
  expect(JSON.stringify(messages)).toContain(
    `1 line that is damaged or unfinished was left out of the conversation logs ${CAT}`,
  );
  expect(outline(vault)).toContain("Conversations / Draw a cat / Draw a cat");

  appendFileSync(join(home, CAT), `${line.slice(-20)}\n`);
  expect(await importInThread(vault, ID, home, datastoreGuid)).toMatchObject({
    statistics: { activity: { blocksAdded: 2, blocksDeleted: 0 } },
  });
  expect(outline(vault)).toContain("Conversations / Draw a cat / And a kitten / And a kitten");

  writeHome(home, { [CAT]: "" });
  expect(await again()).toMatchObject({ blocksDeleted: 0 });
});

it("has what somebody typed meanwhile at its place, also before it is read", async () => {
  const { vault, home, again } = await importPets();
  const queue = (content: string) => ({
    type: "queue-operation",
    operation: "enqueue",
    uuid: undefined,
    content,
  });
  const attached = { type: "attachment", attachment: { type: "queued_command", prompt: "A black one" } };
  const said = ["Draw a cat", queue("A black one"), queue("With a hat"), "Here it is"];
  const read = () =>
    vault.client.db.all(
      `SELECT turn._id AS id, turn.content FROM block AS turn JOIN block AS chat ON chat._id = turn.container
       WHERE chat.content = 'Draw a cat' ORDER BY turn.sequence`,
    );
  writeHome(home, { [CAT]: sessionLog("cat", said) });
  await again();
  const [first, black, hat, answer] = read();
  expect([first, black, hat, answer]).toMatchObject(
    ["Draw a cat", "A black one", "With a hat", "Here it is"].map((content) => ({ content })),
  );
  writeHome(home, { [CAT]: sessionLog("cat", [...said, attached]) });
  await again();
  expect(read()).toEqual([first, hat, answer, black]);
});

it("keeps a conversation whose log is gone, marked as removed, until the log comes back", async () => {
  const { vault, home, again } = await importPets();
  renameSync(join(home, CAT), join(home, "cat.bak"));
  expect(await again()).toMatchObject({ blocksAdded: 1, blocksDeleted: 0 });
  const removed = "Conversations / Removed / Draw a cat / Draw a cat";
  expect(outline(vault)).toContain(removed);
  expect(await again()).toEqual(NOTHING);

  // Such as after the vault was rebuilt from its packages.
  vault.client.raw.exec("DELETE FROM local_ai_source_inventory; DELETE FROM local_ai_block_skeleton");
  rmSync(join(home, DOG));
  expect(await again()).toMatchObject({ blocksAdded: 0, blocksDeleted: 0 });
  expect(outline(vault)).toEqual(
    expect.arrayContaining([removed, "Conversations / Removed / Draw a dog / Draw a dog"]),
  );

  renameSync(join(home, "cat.bak"), join(home, CAT));
  await again();
  expect(outline(vault)).toContain("Conversations / Draw a cat / Draw a cat");
});

it("keeps a conversation whose log was emptied before the vault was rebuilt", async () => {
  const { vault, home, again } = await importPets();
  const before = outline(vault);
  vault.client.raw.exec("DELETE FROM local_ai_source_inventory; DELETE FROM local_ai_block_skeleton");
  writeHome(home, { [CAT]: "" });
  expect(await again()).toEqual(NOTHING);
  expect(outline(vault)).toEqual(before);

  writeHome(home, { [CAT]: sessionLog("cat", ["Draw a cat", "Here is **a cat**", "Now a kitten"]) });
  expect(await again()).toMatchObject({ blocksDeleted: 0 });
  expect(outline(vault)).toContain("Conversations / Draw a cat / Now a kitten");
});

it("learns of all conversations or of none after a vault was rebuilt", async () => {
  const { vault, home, again } = await importPets();
  const { raw } = vault.client;
  raw.exec("DELETE FROM local_ai_source_inventory; DELETE FROM local_ai_block_skeleton");
  for (const log of [CAT, DOG]) rmSync(join(home, log));
  raw.exec(`CREATE TRIGGER full_disk BEFORE INSERT ON local_ai_source_inventory
    WHEN EXISTS (SELECT 1 FROM local_ai_source_inventory) BEGIN SELECT RAISE(ABORT, 'full'); END`);
  await expect(again()).rejects.toThrow();
  raw.exec("DROP TRIGGER full_disk");
  expect(await again()).toMatchObject({ blocksDeleted: 0 });
});

it("adds the sessions of another computer to those of this one", async () => {
  const { vault, home, datastoreGuid, again } = await importPets();
  const read = () => outline(vault).toSorted();
  const before = read();
  const laptop = join(vault.folder, "laptop/.claude");
  writeHome(laptop, { "projects/-work-pets/bird.jsonl": sessionLog("bird", ["Draw a bird"]) });
  await importInThread(vault, ID, laptop, datastoreGuid);
  const bird = "Conversations / Draw a bird";
  const all = [...before, bird, `${bird} / Draw a bird`].toSorted();
  expect(read()).toEqual(all);
  expect(await again()).toEqual(NOTHING);
  // Such as after the vault was rebuilt from its packages.
  vault.client.raw.exec("DELETE FROM local_ai_source_inventory; DELETE FROM local_ai_block_skeleton");
  expect(await again()).toEqual(NOTHING);
  expect(read()).toEqual(all);
  rmSync(join(home, "CLAUDE.md"));
  await again();
  expect(read()).toEqual(all.filter((line) => !line.includes("CLAUDE.md")));
});

it("knows a conversation whose log has moved, and keeps it apart from its copy and its helpers", async () => {
  const { vault, home, again } = await importPets();
  mkdirSync(join(home, "projects/-home-pets"));
  renameSync(join(home, CAT), join(home, "projects/-home-pets/cat.jsonl"));
  expect(await again()).toMatchObject({ blocksAdded: 0, blocksDeleted: 0 });

  writeHome(home, {
    "projects/-a/dog.jsonl": sessionLog("dog", ["Draw a dog", "Here is another dog"]),
    "projects/-a/agent-1.jsonl": sessionLog("dog", ["Look for dogs", "There are none"]),
  });
  expect(await again()).toMatchObject({ blocksAdded: 8, blocksDeleted: 0 });
  const answers = outline(vault).filter(
    (line) => /(?:dog|none)$/.test(line) && line.split(" / ").length === 3,
  );
  expect(answers).toEqual([
    "Conversations / Draw a dog / Draw a dog",
    "Conversations / Draw a dog / Draw a dog",
    "Conversations / Draw a dog / Here is a dog",
    "Conversations / Draw a dog / Here is another dog",
    "Conversations / Look for dogs / There are none",
  ]);
  expect(await again()).toEqual(NOTHING);

  rmSync(join(home, DOG));
  appendFileSync(join(home, "projects/-a/dog.jsonl"), sessionLog("puppy", ["Draw a puppy"]));
  expect(await again()).toMatchObject({ blocksDeleted: 0 });
  expect(outline(vault)).toContain("Conversations / Removed / Draw a dog / Here is a dog");
});

it("updates the datastore that holds the home already, with the kinds of things that were chosen for it", async () => {
  const vault = await createTestVault();
  const home = join(vault.folder, ".claude");
  writeHome(home, { [CAT]: sessionLog("cat", ["Draw a cat"]), "CLAUDE.md": "Be kind." });
  const run = (includeFamilies: readonly string[]) =>
    runInThread(
      vault,
      { datasourceName: ID, source: { type: "directory", path: home }, pluginConfig: { includeFamilies } },
      ({ type }, port) => {
        if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
      },
    );
  await run(["conversations"]);
  await run(["config"]);
  expect(vault.client.db.all("SELECT status FROM datastore")).toEqual([{ status: "active" }]);
  expect(outline(vault)).toEqual([
    "Claude Code",
    "Conversations",
    "Conversations / Draw a cat",
    "Conversations / Draw a cat / Draw a cat",
  ]);
});

it.each([
  ["skills", ["skills"]],
  // Settings may lie among them.
  ["projects", ["config", "accounts", "skills", "agents", "commands"]],
] as const)("knows what is gone except where it can't look: in %s", async (folder, families) => {
  const home = join(tempFolder(), ".claude");
  writeHome(home, { "projects/pets/settings.json": "{}", "skills/paint/SKILL.md": "Use a brush." });
  const { context, unread } = await createPluginContext(home);
  const readdir = context.fsApi.readdir.bind(context.fsApi);
  vi.spyOn(context.fsApi, "readdir").mockImplementation(async (path) => {
    if (path.endsWith(folder)) throw Object.assign(new Error("Not allowed"), { code: "EACCES" });
    return readdir(path);
  });
  await runPlugin(new ClaudeCodeLocalPluginV2(), home, context);
  expect(new Set(unread)).toEqual(
    new Set(families.map((family) => ({ uid: buildLocalAiTypeContainerSourceUid(ID, family) }))),
  );
});

it("leaves an older copy of the home as it is, and notes that there is one", async () => {
  const { vault, home, datastoreGuid } = await importPets();
  const metadata = createRawDatastoreMetadataKv(vault.client.raw);
  metadata.remove(1, LocalAiSyncMetadataKeys.contractVersion);
  const newer = await importInThread(vault, ID, home);
  expect(newer.datastoreGuid).not.toBe(datastoreGuid);
  expect(metadata.read(2, LocalAiSyncMetadataKeys.lastSyncHasV1Snapshot)).toBe("true");
  expect(vault.client.db.all("SELECT COUNT(*) AS count FROM block GROUP BY datastore")).toHaveLength(2);
});

it("stores no secrets, neither of settings nor of logs, and nothing from outside the home", async () => {
  const vault = await createTestVault();
  const home = join(vault.folder, ".claude");
  const secret = "sk-ant-api03-1234567890abcdefghij";
  writeHome(vault.folder, { "private/diary.md": secret });
  writeHome(home, {
    [CAT]: sessionLog("cat", [
      `My key is ${secret}`,
      [{ type: "tool_use", name: "Bash", input: { command: `X=${secret}` } }],
    ]),
    "settings.json": JSON.stringify({ model: "opus", theme: secret, env: { ANTHROPIC_API_KEY: secret } }),
    ".credentials.json": secret,
    "commands/deploy.md": `Use ${secret}`,
  });
  symlinkSync(join(vault.folder, "private"), join(home, "skills"));
  await importInThread(vault, ID, home);
  const stored = JSON.stringify([
    vault.client.db.all("SELECT content, metadata FROM block"),
    vault.client.db.all("SELECT temp_db_block FROM local_ai_block_skeleton"),
    vault.client.db.all("SELECT value FROM datastore_metadata"),
  ]);
  expect(stored).toContain("My key is [secret]");
  expect(stored).toContain("model: opus");
  expect(stored).not.toContain("1234567890abcdefghij");
});

it("names in its report what it leaves out though a person may have written it", async () => {
  const vault = await createTestVault();
  const home = join(vault.folder, ".claude");
  writeHome(vault.folder, { "notes/CLAUDE.md": "Be kind.", "notes/fly/SKILL.md": "Flap." });
  writeHome(home, {
    [CAT]: sessionLog("cat", ["Draw a cat"]),
    ".credentials.json": "{}",
    "agents/auth.md": "Reviews logins",
    "commands/reset-password.md": "How to",
    "skills/paint/api-keys.json": "{}",
  });
  symlinkSync(join(vault.folder, "notes/CLAUDE.md"), join(home, "CLAUDE.md"));
  for (const name of ["skills/fly", "cache"]) symlinkSync(join(vault.folder, "notes/fly"), join(home, name));
  expect((await importInThread(vault, ID, home)).statistics).toMatchObject({ leftOut: { files: 4 } });
  const [report = ""] = globSync(join(vault.folder, "datastores/**/evaluation-report.json"));
  expect(JSON.parse(readFileSync(report, "utf8")).importerWarnings).toMatchObject([
    {
      message:
        "“CLAUDE.md” and “skills/fly” lead to places outside of this folder and were left out. You can import those places as sources of their own.",
    },
    {
      message:
        "“commands/reset-password.md” and “skills/paint/api-keys.json” were left out, since their names speak of secrets.",
    },
  ]);
  expect(outline(vault)).toContain("Agents / auth.md / Reviews logins");
});

it("keeps what it has of files that links to other places have replaced, until these are gone", async () => {
  const { vault, home, again } = await importPets();
  const before = outline(vault);
  const paths = ["CLAUDE.md", "skills/paint/colours.json", "skills/paint"];
  for (const path of paths) {
    const elsewhere = join(vault.folder, path.replaceAll("/", "-"));
    renameSync(join(home, path), elsewhere);
    symlinkSync(elsewhere, join(home, path));
    expect(await again()).toEqual(NOTHING);
  }
  expect(outline(vault)).toEqual(before);
  rmSync(join(home, "CLAUDE.md"));
  expect(await again()).toMatchObject({ blocksDeleted: 3 });
});

it("leaves nothing in the vault when its datastore is deleted", async () => {
  const { vault, datastoreGuid } = await importPets();
  const { id } = vault.client.db.get<{ id: number }>("SELECT _id AS id FROM datastore")!;
  deleteDatastoreMetadataPre(vault.client, id, datastoreGuid);
  for (const table of ["block_skeleton", "source_inventory", "sync_checkpoint"]) {
    expect(vault.client.db.all(`SELECT 1 FROM local_ai_${table}`)).toEqual([]);
  }
});
