/*
 * Runs the workspace and attach.block actions through the registry, over attachments that were
 * resolved as if sent with a message. attachFiles prepares one conversation with a text and a PDF,
 * plus a run in that conversation and one in another. The tests then vary the run, the caller, the
 * scope and the grants to see who may read what. Refusals are checked by their message.
 */
import { expect, it } from "vitest";
import { textAt, tinyPdf } from "../../../../features/import-v2/shared/pdf/testing/tiny-pdf.ts";
import { AGENT, agentOf, USER, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { fileRef, startAttachments, underScope } from "../testing/start-attachments.ts";
import { projectWorkspaceFile } from "./project-workspace-file.ts";

const RUN = { vaultId: VAULT, threadId: "thread-1", projectId: null, ...underScope({}) };
/**
 * The text has 14 characters, which the limits and offsets below rely on.
 */
const PDF = tinyPdf([textAt(9, 9, "Feed the heron")]);
const UNAVAILABLE = "Workspace is not available";

async function attachFiles() {
  const attachments = await startAttachments();
  const { registry, resolve, runScopes } = attachments;
  const { workspace, grants } = await resolve([fileRef("a.md", "1 < 2"), fileRef("b.pdf", PDF, "")]);
  const { workspaceId } = workspace!;
  runScopes.begin("run-1", RUN);
  runScopes.begin("run-2", { ...RUN, threadId: "thread-2" });
  // Gives the data on success and the error message otherwise, so one helper serves both kinds of
  // expectation. The cast hides that a refusal is a plain string.
  const askInRun = async (runExecutionId: string, action: string, input: object) => {
    const result = await registry.invoke(action, input, AGENT.ctx, { surface: "in-app", runExecutionId });
    return (result.success ? result.data : result.error.message) as Record<string, unknown>;
  };
  // No workspaceId is given: the action finds the workspace of the run's conversation. The paths
  // are then picked by attachment id, as the order of the list is not relied on.
  const { files } = await askInRun("run-1", "fs.workspace.list", {});
  // Both may have been attached in the same millisecond.
  const [text, pdf] = ["attachment-1", "attachment-2"].map((id) =>
    (files as { attachmentId: string; logicalPath: string }[]).find(
      ({ attachmentId }) => attachmentId === id,
    ),
  );
  return { ...attachments, askInRun, grants, workspaceId, text: text!.logicalPath, pdf: pdf!.logicalPath };
}

it("lets the agent of a conversation read again what was attached to it", async () => {
  const { ask, askInRun, text, pdf, workspaceId } = await attachFiles();
  const read = { workspaceId, logicalPath: text };
  const answer = await askInRun("run-1", "fs.workspace.read", read);
  expect(answer).toMatchObject({
    content: "1 < 2",
    encoding: "utf8",
    byteCount: 5,
    attachmentId: "attachment-1",
  });
  expect(projectWorkspaceFile(answer, () => true)?.structuredContent).toEqual(answer);
  const document = { workspaceId, logicalPath: pdf };
  // A limit of 14 is just enough for the extracted text, so it is measured against that text,
  // although byteCount reports the size of the whole PDF.
  expect(await askInRun("run-1", "fs.workspace.read", { ...document, maxBytes: 14 })).toMatchObject({
    encoding: "utf8",
    content: "Feed the heron",
    byteCount: PDF.length,
  });
  // Asked for as base64, the same file comes back as its original bytes instead of its text.
  const asBytes = await askInRun("run-1", "fs.workspace.read", { ...document, encoding: "base64" });
  expect(asBytes).toMatchObject({ encoding: "base64", content: PDF.toString("base64") });
  // The text is 5 bytes long, one more than allowed. Without an offset that is refused, not cut.
  expect(await askInRun("run-1", "fs.workspace.read", { ...read, maxBytes: 4 })).toContain("exceeds 4 byte");
  expect(await ask("fs.workspace.read", read, USER)).toMatchObject({ content: "1 < 2" });
  // With an offset the limit cuts instead: from "Feed the heron", offset 5 and 4 characters give
  // "the ", and reading goes on at 9. From there "heron" is the rest, so truncated is false.
  const part = await askInRun("run-1", "fs.workspace.read", { ...document, maxBytes: 4, offset: 5 });
  expect(part).toMatchObject({ content: "the ", truncated: true, nextOffset: 9 });
  expect(projectWorkspaceFile(part, () => true)?.text).toContain(`logicalPath ${pdf}, offset 9.]`);
  const last = await askInRun("run-1", "fs.workspace.read", { ...document, offset: 9 });
  expect(last).toMatchObject({ content: "heron", truncated: false });

  // The same agent in another conversation: naming the workspace is refused, while listing without
  // a name finds nothing and is no error.
  expect(await askInRun("run-2", "fs.workspace.read", read)).toContain(UNAVAILABLE);
  expect(await askInRun("run-2", "fs.workspace.list", { workspaceId })).toContain(UNAVAILABLE);
  expect(await askInRun("run-2", "fs.workspace.list", {})).toEqual({ workspaceId: null, files: [] });
  // An agent outside a run is refused, and so is the user who comes by way of MCP, though the user
  // in the app could read the same file above.
  expect(await ask("fs.workspace.read", read, AGENT)).toContain(UNAVAILABLE);
  expect(await ask("fs.workspace.read", read, { ...USER, surface: "mcp" })).toContain(UNAVAILABLE);
});

it("keeps a conversation's files together, whatever its sources become", async () => {
  const { askInRun, runScopes, resolve, text, pdf, workspaceId } = await attachFiles();
  const narrowed = underScope({ datastoreIds: ["1"] });
  const later = await resolve([fileRef("c.md", "Later")], narrowed);
  // The narrower scope gets a workspace of its own, so the listing has to join two workspaces of
  // one conversation.
  expect(later.workspace?.workspaceId).not.toBe(workspaceId);
  runScopes.begin("run-3", { ...RUN, ...narrowed });
  // Both the run with the wide scope and the one with the narrow scope must see all three files,
  // and must be able to read each through the single workspaceId that was listed.
  for (const run of ["run-1", "run-3"]) {
    const listed = await askInRun(run, "fs.workspace.list", {});
    const files = listed.files as { logicalPath: string }[];
    const paths = files.map(({ logicalPath }) => logicalPath);
    expect(paths).toEqual(expect.arrayContaining([text, pdf]));
    expect(paths).toHaveLength(3);
    const contents = await Promise.all(
      paths.map((logicalPath) =>
        askInRun(run, "fs.workspace.read", { workspaceId: listed.workspaceId, logicalPath }),
      ),
    );
    expect(contents.map(({ content }) => content).sort()).toEqual(["1 < 2", "Feed the heron", "Later"]);
  }
  // Same thread but another project, and none of the files show up.
  runScopes.begin("run-4", { ...RUN, projectId: "7" });
  expect(await askInRun("run-4", "fs.workspace.list", {})).toMatchObject({ files: [] });
});

it("gives no file whose attachment was taken back", async () => {
  const { ask, grants, grantService, workspaceService, text, pdf, workspaceId } = await attachFiles();
  // The two ways to take back differ. Revoking through grantService leaves the text in the list
  // but refuses to read it; revoking through workspaceService removes the PDF from the list as
  // well.
  await grantService.revokeGrant({ grantId: grants[0]!.grantId });
  const read = (logicalPath: string) => ask("fs.workspace.read", { workspaceId, logicalPath });
  expect(await read(text)).toContain("Attachment grant is revoked");
  await workspaceService.revokeGrant({ workspaceId, grantId: grants[1]!.grantId });
  expect(await read(pdf)).toContain("Workspace file is not available");
  expect(await ask("fs.workspace.list", { workspaceId })).toMatchObject({ files: [{ logicalPath: text }] });
});

it("makes references to blocks that can be sent with a message", async () => {
  const { addBlock, ask, askInRun, notes, resolve } = await attachFiles();
  const blockId = addBlock("A note");
  const answer = await askInRun("run-1", "attach.block", { blockId, display: "Note" });
  expect(answer).toMatchObject({
    attachmentRef: { type: "block", blockId, display: "Note", includeText: true },
    workspace: null,
    scope: { vaultId: VAULT, threadId: "thread-1", projectId: null },
  });
  // Feeds the returned reference back in as an attachment of a message, which proves that it can
  // be used unchanged.
  const turn = await resolve([answer.attachmentRef as never]);
  expect(turn.contextMessages[0]?.content).toContain("A note");

  expect(await askInRun("run-1", "attach.block", { blockId, threadId: "thread-2" })).toContain(
    "Attachment action cannot target a different thread",
  );
  // This user has no conversation of their own here, so over MCP even an existing thread counts as
  // a different one.
  expect(await ask("attach.block", { blockId, threadId: "thread-1" }, { ...USER, surface: "mcp" })).toContain(
    "Attachment action cannot target a different thread",
  );
  // This agent may read one datastore only, so the block's datastore must be named and must be
  // that one. Leaving it out and naming the next id fail with different messages.
  const attach = (input: object) =>
    ask("attach.block", { blockId, threadId: "thread-1", ...input }, agentOf(notes));
  expect(await attach({ datastoreId: notes })).toMatchObject({ attachmentRef: { blockId } });
  expect(await attach({})).toContain("requires block datastore metadata");
  expect(await attach({ datastoreId: notes + 1 })).toContain("outside active scope");
});
