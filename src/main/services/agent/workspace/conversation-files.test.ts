/*
 * Checks what people are shown of agents' files, with a real service over a test database and a
 * temporary folder. One test follows a grant through two conversations, the other the files that a
 * project's agent wrote.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { AgentWorkspaceService } from "./agent-workspace-service.ts";
import { AgentWorkspaceStore } from "./agent-workspace-store.ts";
import { ConversationFiles } from "./conversation-files.ts";

const SCOPE = { vaultId: "vault", scopeLockHash: "scope" };

async function openFiles() {
  const { connection } = await applicationDatabase("agent-workspace");
  const store = new AgentWorkspaceStore(() => connection);
  const service = new AgentWorkspaceService({ store, storageRoot: tempFolder() });
  return { service, files: new ConversationFiles(service) };
}

it("finds an attached file wherever it still is, until the permission is taken back", async () => {
  const { service, files } = await openFiles();
  // Both conversations get the same grant and attachment, each with a file in its own workspace.
  const attach = async (threadId: string) => {
    const { workspaceId } = await service.ensureWorkspace({ ...SCOPE, threadId });
    await service.materializeAttachment({
      workspaceId,
      attachmentId: "attachment-1",
      grantId: "grant",
      bytes: Buffer.from("Hello"),
      sourceKind: "pending_upload",
      custodyTier: "workspace_projection",
      originalName: "a.txt",
    });
    return workspaceId;
  };
  const former = await attach("former");
  const branch = await attach("branch");
  expect(await files.listAttached("branch")).toMatchObject([
    { name: "a.txt", grantId: "grant", sizeBytes: 5 },
  ]);
  // Takes away one of the two files. The grant must now lead to the one in the other workspace.
  await service.cleanupWorkspace({ workspaceId: former });
  const found = await files.findAttached("grant");
  expect(found).toMatchObject({ name: "a.txt", sizeBytes: 5 });
  expect(readFileSync(found!.path, "utf8")).toBe("Hello");
  expect(await files.readAttached("grant")).toMatchObject({ data: Buffer.from("Hello").toString("base64") });
  // The last workspace with this grant loses it, so neither the list nor the search by grant finds
  // the file.
  await service.revokeGrant({ workspaceId: branch, grantId: "grant" });
  expect(await files.listAttached("branch")).toEqual([]);
  expect(await files.findAttached("grant")).toBeNull();
});

it("lists what the agent of a project has written, the latest first", async () => {
  const { service, files } = await openFiles();
  const project = { vaultId: "vault", projectId: "7" };
  const { workspaceId } = await service.ensureProjectWorkspace({ ...SCOPE, ...project });
  // The index serves as the time: old.md has 0, notes/new.md 1 and gone.md 2.
  for (const [now, logicalPath] of ["old.md", "notes/new.md", "gone.md"].entries()) {
    await service.writeWorkspaceFile({ workspaceId, logicalPath, bytes: Buffer.from("text"), now });
  }
  // As the latest of the three, gone.md would stand first if deleted files were still listed.
  await service.deleteWorkspaceFile({ workspaceId, logicalPath: "gone.md" });
  expect(await files.listWritten(project)).toMatchObject([{ name: "notes/new.md" }, { name: "old.md" }]);
  // A project without a workspace has an empty list and causes no error.
  expect(await files.listWritten({ ...project, projectId: "8" })).toEqual([]);
});
