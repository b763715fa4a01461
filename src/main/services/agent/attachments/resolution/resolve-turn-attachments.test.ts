import { existsSync, readFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import { documentXml, paragraph } from "../../../../features/import-v2/plugins/word/testing/write-docx.ts";
import { CAPABILITIES, fileRef, startAttachments, underScope } from "../testing/start-attachments.ts";
import { zipOf } from "../testing/zip-of.ts";

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

function imageRef(fileName: string, bytes: Buffer): AttachmentRef {
  const upload = { fileName, mimeType: "text/plain", data: bytes.toString("base64") };
  return { type: "image", source: { type: "pendingUpload", upload } };
}

it("shows a model what was attached, and keeps the files for its agent", async () => {
  const { addBlock, resolve } = await startAttachments();
  const blockId = addBlock("From the vault");
  const document = await zipOf({ "word/document.xml": documentXml(paragraph("A letter")) });
  const turn = await resolve([
    fileRef("plan.md", "# Plan", ""),
    { type: "block", blockId },
    imageRef("dot", PNG),
    { ...fileRef("letter.docx", document, "application/octet-stream"), display: "The letter" },
  ]);
  expect(turn.errors).toEqual([]);
  const [message, ...others] = turn.contextMessages;
  expect(others).toEqual([]);
  for (const text of ["# Plan", "From the vault", "A letter", `display="Block ${blockId}"`]) {
    expect(message?.content).toContain(text);
  }
  expect(turn.userContentParts).toEqual([
    { type: "image", image: `data:image/png;base64,${PNG.toString("base64")}` },
  ]);
  expect(turn.entries).toMatchObject([
    { attachmentId: "attachment-1", mimeType: "text/markdown", byteCount: 6, displayName: "plan.md" },
    { attachmentId: `block-${blockId}`, workspaceId: null, custodyTier: "reference_only", byteCount: null },
    { attachmentId: "attachment-3", mimeType: "image/png", workspaceId: turn.workspace?.workspaceId },
    { attachmentId: "attachment-4", displayName: "The letter" },
  ]);
  expect(readFileSync(turn.entries[0]!.materializedPath!, "utf8")).toBe("# Plan");
  expect(turn.sourceInventoryItem).toMatchObject({
    status: "selected",
    selectedCount: 4,
    omittedCount: 0,
    selectionReason: "live-attachment-preparer",
  });
});

it("tells of each attachment that a model can't take, and goes on with the others", async () => {
  const { addBlock, addDatastore, resolve, workspaceService } = await startAttachments();
  const secret = addBlock("Secret", { datastore: addDatastore({ ai_access: "denied" }) });
  const modelFileCapabilities = { ...CAPABILITIES, maxFileSize: 5, maxFilesPerTurn: 8, imageInput: false };
  const refs: AttachmentRef[] = [
    fileRef("a.txt", "12345"),
    fileRef("b.txt", "123456"),
    fileRef("c.txt", ""),
    fileRef("d.txt", "GIF8"),
    { type: "block", blockId: secret },
    { type: "file" },
    { type: "folder", path: "/home/ada" },
    fileRef(`"<i>"`, "<a/>", "text/html"),
    { type: "block", blockId: 1 },
  ];
  const { errors, contextMessages, sourceInventoryItem } = await resolve(refs, { modelFileCapabilities });
  expect(errors.map(({ referenceIndex, code, message }) => [referenceIndex, code, message])).toEqual([
    [1, "too_large", "Attachment exceeds 5 byte limit"],
    [2, "invalid_upload", "Empty upload"],
    [3, "unsupported_mime", "Attachment MIME type is not supported: image/gif"],
    [4, "unsupported_reference", "Block is not available"],
    [5, "unsupported_reference", "Attachment has no uploaded file"],
    [6, "unsupported_reference", "References of this kind can't be attached: folder"],
    [7, "unsupported_mime", "Attachment MIME type is not supported: text/html"],
    [8, "too_many_files", "Too many files"],
  ]);
  expect(contextMessages[0]?.content).toContain("12345");
  expect(contextMessages[1]?.content.split("\n")).toContain(
    `  <attachment_error index="7" code="unsupported_mime" type="file" name="&quot;&lt;i&gt;&quot;">Attachment MIME type is not supported: text/html</attachment_error>`,
  );
  expect(sourceInventoryItem).toMatchObject({ selectedCount: 1, omittedCount: 8 });

  const ensureWorkspace = vi.spyOn(workspaceService, "ensureWorkspace");
  const refused = await resolve([fileRef("a.txt", "A"), { type: "block", blockId: 1 }], {
    modelFileCapabilities: null,
  });
  expect(refused.errors.map(({ message }) => message)).toEqual(
    Array(2).fill("Selected model does not accept file attachments"),
  );
  expect(refused.sourceInventoryItem).toMatchObject({
    omittedCount: 2,
    selectionReason: "attachments-rejected",
  });
  expect(ensureWorkspace).not.toHaveBeenCalled();
  expect(await resolve([])).toEqual({ contextMessages: [], errors: [], grants: [], entries: [] });
});

it("takes everything back when it is too much to read", async () => {
  const { addBlock, resolve, workspaceService } = await startAttachments();
  const refs: AttachmentRef[] = [
    fileRef("a.txt", "x".repeat(400)),
    { type: "block", blockId: addBlock("B") },
  ];
  const modelFileCapabilities = { ...CAPABILITIES, maxAttachmentTokens: 100 };
  const endless = { processAttachments: async () => ({ formattedText: "x".repeat(400), tokenCount: 101 }) };
  const turn = await resolve(refs, { modelFileCapabilities, processor: endless });
  expect(turn.errors).toMatchObject([
    {
      code: "too_many_tokens",
      referenceIndex: -1,
      attachmentType: "processor",
      message: "Processed attachments exceed 100 token limit",
    },
  ]);
  expect(turn.contextMessages).toHaveLength(1);
  expect(turn.grants.map(({ revokedAt }) => revokedAt)).toEqual([expect.any(Number), expect.any(Number)]);
  expect(existsSync(turn.entries[0]!.materializedPath!)).toBe(false);
  expect(turn.sourceInventoryItem).toMatchObject({ status: "omitted", selectedCount: 0, omittedCount: 2 });

  vi.spyOn(workspaceService, "revokeGrant").mockRejectedValue(new Error("locked"));
  const processor = { processAttachments: () => Promise.reject(new Error("broken")) };
  const failed = await resolve(refs.slice(0, 1), { processor });
  expect(failed.errors.map(({ attachmentType, message }) => `${attachmentType}: ${message}`)).toEqual([
    "processor: broken",
    "workspace: Failed to revoke attachment workspace projection: locked",
  ]);
  expect(failed.grants[0]?.revokedAt).not.toBeNull();
});

it("lets files into a conversation about some datastores, and of blocks only those that lie there", async () => {
  const { addBlock, addDatastore, notes, resolve } = await startAttachments();
  const scope = underScope({ projectId: "7", datastoreIds: [String(notes)] });
  const within = { type: "block", blockId: addBlock("Within") } as const;
  const turn = await resolve([fileRef("a.txt", "A"), within], { ...scope, projectId: "7" });
  expect(turn.grants).toHaveLength(2);
  const outside = { type: "block", blockId: addBlock("Outside", { datastore: addDatastore() }) } as const;
  await expect(resolve([outside], { ...scope, projectId: "7" })).rejects.toThrow(
    "outside active scope authority",
  );
});
