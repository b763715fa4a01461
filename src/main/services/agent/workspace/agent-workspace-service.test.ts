import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { computeManifestHash } from "./agent-workspace.ts";
import { AgentWorkspaceService } from "./agent-workspace-service.ts";
import { AgentWorkspaceStore } from "./agent-workspace-store.ts";
import { inCheckedFolder } from "./workspace-paths.ts";

async function openService() {
  const { connection } = await applicationDatabase("agent-workspace");
  const folder = tempFolder();
  const storageRoot = join(folder, "agent-workspaces");
  const store = new AgentWorkspaceStore(() => connection);
  const options = { store, storageRoot, deniedRoots: [join(folder, "database")] };
  return { connection, folder, storageRoot, options, service: new AgentWorkspaceService(options) };
}

async function openProject() {
  const opened = await openService();
  const { service, folder } = opened;
  const workspace = await service.ensureProjectWorkspace(PROJECT);
  const { workspaceId, rootPath } = workspace;
  const write = (logicalPath: string, text = "text") =>
    service.writeWorkspaceFile({ workspaceId, logicalPath, bytes: Buffer.from(text) });
  const move = (fromLogicalPath: string, toLogicalPath: string) =>
    service.moveWorkspaceFile({ workspaceId, fromLogicalPath, toLogicalPath });
  const read = (path: string) => readFileSync(join(rootPath, path), "utf8");
  const outside = join(folder, "outside");
  mkdirSync(outside);
  return { ...opened, workspace, workspaceId, rootPath, write, move, read, outside };
}

const PROJECT = { vaultId: "vault", projectId: "7", scopeLockHash: "scope" };
const THREAD = { vaultId: "vault", threadId: "../thread", scopeLockHash: "scope" };
const ATTACHMENT = {
  attachmentId: "attachment-1",
  grantId: "grant",
  bytes: Buffer.from("Hello"),
  sourceKind: "pending_upload",
  custodyTier: "workspace_projection",
  mimeType: "text/plain",
};

const refusal = (code: string) => expect.objectContaining({ name: "AgentWorkspaceError", code });

it("has one folder for each conversation and scope", async () => {
  const { service, storageRoot } = await openService();
  const workspace = await service.ensureWorkspace({ ...THREAD, now: 1 });
  expect(workspace).toMatchObject({ mode: "read_only", manifestHash: computeManifestHash([]) });
  expect(workspace.rootPath).toBe(
    join(storageRoot, "vault", "%2e%2e%2Fthread", "no-project", workspace.workspaceId),
  );
  expect(await service.ensureWorkspace({ ...THREAD, now: 2 })).toEqual({ ...workspace, lastUsedAt: 2 });
  const other = await service.ensureWorkspace({ ...THREAD, scopeLockHash: "another scope" });
  expect(other.rootPath).not.toBe(workspace.rootPath);

  await service.cleanupWorkspace(workspace);
  expect(existsSync(workspace.rootPath)).toBe(false);
  await expect(service.listManifest(workspace.workspaceId)).rejects.toEqual(refusal("workspace_inactive"));
  expect((await service.ensureWorkspace(THREAD)).workspaceId).not.toBe(workspace.workspaceId);
});

it("keeps one folder for a project, also when two ask at once", async () => {
  const { service, storageRoot } = await openService();
  const [one, other] = await Promise.all([
    service.ensureProjectWorkspace(PROJECT),
    service.ensureProjectWorkspace(PROJECT),
  ]);
  expect(other.workspaceId).toBe(one.workspaceId);
  expect(readdirSync(join(storageRoot, "vault", "projects", "7"))).toEqual([one.workspaceId]);
});

it("leaves no folder where none is allowed", async () => {
  const { service, options, folder } = await openService();
  const storageRoot = join(folder, "database", "workspaces");
  const denied = new AgentWorkspaceService({ ...options, storageRoot });
  await expect(denied.ensureWorkspace({ ...THREAD, workspaceId: "one" })).rejects.toEqual(
    refusal("workspace_denied_root"),
  );
  expect(readdirSync(join(storageRoot, "vault", "%2e%2e%2Fthread", "no-project"))).toEqual([]);
  await expect(service.ensureWorkspace({ ...THREAD, mode: "write_enabled" })).rejects.toEqual(
    refusal("write_mode_requires_checkpoint"),
  );
});

it("brings no folder back that is deleted while files are added", async () => {
  const { service, rootPath, workspaceId, write } = await openProject();
  const adding = ["a/b", "c/d", "e/f"].map((path) => write(path));
  const cleaning = service.cleanupWorkspace({ workspaceId });
  const late = service.materializeAttachment({ ...ATTACHMENT, workspaceId });
  await Promise.all([...adding, cleaning]);
  await expect(late).rejects.toEqual(refusal("workspace_inactive"));
  expect(existsSync(rootPath)).toBe(false);
});

it("lets agents read attachments, but not change them, until their grant ends", async () => {
  const { service } = await openService();
  const { workspaceId, rootPath } = await service.ensureWorkspace(THREAD);
  const named = { ...ATTACHMENT, workspaceId, originalName: "../Über mich.TXT" };
  const { logicalPath } = await service.materializeAttachment({ ...named, entryId: "id" });
  expect(logicalPath).toBe("id-Über-mich.txt");
  const file = { workspaceId, logicalPath };
  expect((await service.readManifestFile({ ...file, maxBytes: 5 })).bytes.toString()).toBe("Hello");
  await expect(service.readManifestFile({ ...file, maxBytes: 4 })).rejects.toThrow(
    "Workspace file exceeds 4 byte read limit",
  );
  await expect(service.deleteWorkspaceFile(file)).rejects.toEqual(refusal("write_mode_requires_checkpoint"));

  expect(await service.revokeGrant({ workspaceId, grantId: "another" })).toEqual([]);
  expect(await service.revokeGrant({ workspaceId, grantId: "grant", now: 9 })).toMatchObject([
    { logicalPath, revokedAt: 9 },
  ]);
  expect(readdirSync(rootPath)).toEqual([]);
  await expect(service.readManifestFile(file)).rejects.toEqual(refusal("manifest_entry_missing"));
});

it("writes, overwrites, moves and deletes files, and lets their paths be used again", async () => {
  const { service, workspaceId, write, move, read } = await openProject();
  const { entryId } = await write("notes/a.md", "one");
  await expect(write("notes/a.md")).rejects.toThrow("path already exists or write denied");
  const edit = { workspaceId, logicalPath: "notes/a.md", bytes: Buffer.from("two!") };
  expect(await service.editWorkspaceFile(edit)).toMatchObject({ entryId, byteCount: 4 });
  expect(await move("notes/a.md", "new/folder/b.md")).toMatchObject({ entryId, byteCount: 4 });
  expect(read("new/folder/b.md")).toBe("two!");
  await expect(service.editWorkspaceFile(edit)).rejects.toEqual(refusal("manifest_entry_missing"));

  for (const text of ["three", "four"]) {
    await write("notes/a.md", text);
    await service.deleteWorkspaceFile({ workspaceId, logicalPath: "notes/a.md" });
  }
  await move("new/folder/b.md", "notes/a.md");
  expect(read("notes/a.md")).toBe("two!");
  expect(await service.listManifest(workspaceId)).toMatchObject([{ entryId, revokedAt: null }]);
});

it("lets an interrupted write be tried again, but overwrites nothing else", async () => {
  const { rootPath, write, read } = await openProject();
  writeFileSync(join(rootPath, "a"), "Sow");
  expect(await write("a", "Sow peas")).toMatchObject({ byteCount: 8 });
  expect(read("a")).toBe("Sow peas");
  await expect(write("a", "Sow peas and beans")).rejects.toEqual(refusal("write_failed"));
  writeFileSync(join(rootPath, "b"), "Water");
  await expect(write("b", "Sow peas")).rejects.toEqual(refusal("write_failed"));
});

it("replaces a file in one step, and only the one in the folder", async () => {
  const { service, workspaceId, rootPath, outside, write, read } = await openProject();
  await write("a");
  linkSync(join(rootPath, "a"), join(outside, "a"));
  const edit = { workspaceId, logicalPath: "a", bytes: Buffer.from("new") };
  await service.editWorkspaceFile(edit);
  expect([read("a"), readFileSync(join(outside, "a"), "utf8")]).toEqual(["new", "text"]);
  expect(readdirSync(dirname(rootPath))).toEqual([workspaceId]);
  rmSync(join(rootPath, "a"));
  await expect(service.editWorkspaceFile(edit)).rejects.toEqual(refusal("write_failed"));
});

it("overwrites nothing when files are moved", async () => {
  const { rootPath, write, move, read } = await openProject();
  for (const path of ["a", "b"]) await write(path, path);
  writeFileSync(join(rootPath, "untracked"), "c");
  for (const taken of ["b", "untracked"]) {
    await expect(move("a", taken)).rejects.toEqual(refusal("write_failed"));
  }
  const [first, second] = await Promise.allSettled([move("a", "new"), move("b", "new")]);
  expect([first.status, second.status]).toEqual(["fulfilled", "rejected"]);
  expect([read("new"), read("b"), read("untracked")]).toEqual(["a", "b", "c"]);
});

it("follows no link out of the folder, and makes no folder there", async () => {
  const { service, workspaceId, rootPath, outside, write, move, read } = await openProject();
  await write("a");
  writeFileSync(join(outside, "secret"), "secret");
  symlinkSync(outside, join(rootPath, "out"));
  symlinkSync(join(outside, "new"), join(rootPath, "dangling"));
  for (const path of ["out/b", "out/new/b", "dangling", "dangling/b"]) {
    await expect(write(path)).rejects.toEqual(refusal("workspace_path_escape"));
    await expect(move("a", path)).rejects.toEqual(refusal("workspace_path_escape"));
  }
  await write("swapped/secret");
  rmSync(join(rootPath, "swapped"), { recursive: true });
  symlinkSync(outside, join(rootPath, "swapped"));
  const file = { workspaceId, logicalPath: "swapped/secret", bytes: Buffer.from("") };
  for (const attempt of [
    () => service.readManifestFile(file),
    () => service.editWorkspaceFile(file),
    () => service.deleteWorkspaceFile(file),
    () => move("swapped/secret", "b"),
  ]) {
    await expect(attempt()).rejects.toEqual(refusal("workspace_path_escape"));
  }
  expect(readdirSync(outside)).toEqual(["secret"]);
  expect(readFileSync(join(outside, "secret"), "utf8")).toBe("secret");
  expect(read("a")).toBe("text");
});

it.runIf(process.platform === "linux")(
  "changes files in the folder that was checked, even if a link takes its place",
  async () => {
    const { rootPath, outside, read, write } = await openProject();
    await write("folder/a");
    await inCheckedFolder(rootPath, join(rootPath, "folder/b"), async (path) => {
      renameSync(join(rootPath, "folder"), join(rootPath, "moved"));
      symlinkSync(outside, join(rootPath, "folder"));
      writeFileSync(path, "b");
    });
    expect(readdirSync(outside)).toEqual([]);
    expect(read("moved/b")).toBe("b");
  },
);

it.each([
  "",
  "/a",
  "a/",
  "a//b",
  "./a",
  "a/../b",
  "..",
  "a\\b",
  "c:",
  "C:/a",
  "a\0",
  "a:stream",
  "a. ",
  "folder./a",
  "nul.txt",
  "com¹ .txt",
  "\ud800",
])("refuses %j as a path", async (path) => {
  const { write } = await openProject();
  await expect(write(path)).rejects.toEqual(refusal("invalid_logical_path"));
});

it("deletes no folder that is not an agent's own", async () => {
  const { connection, service, workspaceId, outside, storageRoot } = await openProject();
  for (const path of [outside, storageRoot]) {
    connection.run("UPDATE agent_workspaces SET root_path = ?", path);
    await expect(service.cleanupWorkspace({ workspaceId })).rejects.toEqual(refusal("workspace_path_escape"));
    expect(existsSync(path)).toBe(true);
  }
});

it("leaves nothing behind of a file that can't be recorded", async () => {
  const { connection, rootPath, write, move, read } = await openProject();
  await write("a");
  connection.run(`CREATE TRIGGER full BEFORE UPDATE ON agent_workspace_manifest_entries
    BEGIN SELECT raise(ABORT, 'full'); END`);
  await expect(move("a", "b")).rejects.toThrow("full");
  expect(read("a")).toBe("text");
  connection.run(`CREATE TRIGGER also_full BEFORE INSERT ON agent_workspace_manifest_entries
    BEGIN SELECT raise(ABORT, 'full'); END`);
  await expect(write("c")).rejects.toThrow("full");
  expect(readdirSync(rootPath)).toEqual(["a"]);
});
