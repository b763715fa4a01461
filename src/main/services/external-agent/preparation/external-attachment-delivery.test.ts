/*
 * Runs the delivery of attachments against real attachment services and a test database, then
 * looks at the returned request and at the rows in the receipt table. Files are expected to give a
 * working directory and one receipt each, while a vault entry sent alone gives only text. The
 * remaining tests cover text that is cut to fit and the failures that must stop a message from
 * going out.
 */
import { readFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import type { AttachmentRef } from "../../../../../shared/agent/attachment-ref.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { openAttachmentServices } from "../../agent/attachments/open-attachment-services.ts";
import { fileRef, startAttachments, underScope } from "../../agent/attachments/testing/start-attachments.ts";
import { VAULT } from "../../block-navigation/testing/start-vault-actions.ts";
import { createDefaultInstances } from "../instances/default-provider-instances.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";
import { ExternalAttachmentDelivery } from "./external-attachment-delivery.ts";

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

const PICTURE: AttachmentRef = {
  type: "image",
  source: {
    type: "pendingUpload",
    upload: { fileName: "dot.png", mimeType: "image/png", data: PNG.toString("base64") },
  },
};

const [CODEX] = createDefaultInstances();
const REQUEST: ExternalTurnRequest = {
  instanceId: CODEX!.id,
  vaultId: VAULT,
  threadId: "thread-1",
  userId: "user-1",
  message: "Look",
  consentVersion: "1",
  scopeLockHash: "hash",
  ...underScope({}),
};

/**
 * Each call gives a test its own delivery and services. The opener is a mock around the real one,
 * so that a test can see whether it was called or make it fail once.
 */
async function start() {
  const { addBlock, parts, workspaceService } = await startAttachments();
  const openServices = vi.fn(() =>
    openAttachmentServices(parts.dbInfra, new CentralEventBus(), async () => workspaceService),
  );
  const delivery = new ExternalAttachmentDelivery(openServices);
  // The given request fields are spread last, so a test can also take a field away by passing
  // undefined for it.
  const deliver = (attachmentRefs: AttachmentRef[], request: Partial<ExternalTurnRequest> = {}) =>
    delivery.prepareExternalAttachmentDelivery({
      request: { ...REQUEST, attachmentRefs, ...request },
      instance: CODEX!,
      consentId: "consent",
      now: 5,
      hasTool: () => true,
    });
  // Ordering by rowid gives the receipts in the order they were written, which the tests compare
  // with the order of the attachments.
  const receipts = () =>
    parts.dbInfra.connectionManager
      .getConnection("agent-receipts.db")
      .all("SELECT * FROM agent_attachment_receipts ORDER BY rowid");
  return { addBlock, deliver, openServices, receipts, parts };
}

it("lets a program read the files of a message, and records each before", async () => {
  const { deliver, receipts } = await start();
  const plan = fileRef("plan.md", "# Plan", "text/markdown");
  const delivered = await deliver([plan, PICTURE]);
  const { workingDirectory, attachmentContext, attachmentInputs } = delivered;
  expect(attachmentContext).toMatchObject({ selectedCount: 2, omittedCount: 0 });
  expect(attachmentContext?.contextText).toContain("# Plan");
  expect(attachmentInputs).toMatchObject([{ type: "local_image", mimeType: "image/png" }]);
  // The picture must lie inside the working directory that the program is given, and its bytes
  // must be the ones uploaded.
  expect(attachmentInputs![0]!.path.startsWith(workingDirectory!)).toBe(true);
  expect(readFileSync(attachmentInputs![0]!.path)).toEqual(PNG);
  // These columns are the same in each row: who received the file, under which consent and when.
  // The byte_count of 6 below is the length of "# Plan".
  const recipient = { runtime_backend: "codex", model_id: "codex", consent_id: "consent", created_at: 5 };
  expect(receipts()).toMatchObject([
    { ...recipient, event_type: "sent_to_external", attachment_id: "attachment-1", byte_count: 6 },
    { ...recipient, event_type: "sent_to_external", attachment_id: "attachment-2" },
  ]);
});

// With a file beside it, the vault entry gets a receipt too, unlike when it is sent alone. A scope
// without a project is stored as null, and one with a project as the text "7".
it.each([{ datastoreIds: ["1"] }, { datastoreIds: ["1"], projectId: "7" }])(
  "sends entries beside files from what the conversation may read: %j",
  async (scope) => {
    const { addBlock, deliver, receipts } = await start();
    const entry: AttachmentRef = { type: "block", blockId: addBlock("From the vault") };
    await deliver([fileRef("a.txt", "A"), entry], underScope(scope));
    expect(receipts()).toMatchObject([
      { source_kind: "pending_upload", project_id: scope.projectId ?? null },
      { source_kind: "block", attachment_id: `block-${entry.blockId}` },
    ]);
  },
);

it("gives what needs no file as text alone", async () => {
  const { addBlock, deliver, openServices, receipts } = await start();
  expect(await deliver([])).not.toHaveProperty("attachmentContext");
  // A message without attachments must not open the services at all.
  expect(openServices).not.toHaveBeenCalled();
  const delivered = await deliver([{ type: "block", blockId: addBlock("From the vault") }]);
  expect(delivered.attachmentContext).toMatchObject({
    workspaceId: "none",
    selectedCount: 1,
    contextText: expect.stringContaining("From the vault"),
  });
  // With no file to read, the program needs no directory, and nothing is recorded as sent.
  expect(delivered).not.toHaveProperty("workingDirectory");
  expect(receipts()).toEqual([]);
});

it("gives a program the beginnings of files that are too long for it", async () => {
  const { deliver, receipts } = await start();
  // Each file has 100,000 times 5 characters, so 500,000, and three of them can't fit whole. All
  // three must still count as selected, each with a note that it is only a part.
  const files = Array.from({ length: 3 }, (_, index) => fileRef(`${index}.txt`, "word ".repeat(100_000)));
  const delivered = await deliver(files);
  expect(delivered.attachmentContext).toMatchObject({ selectedCount: 3, omittedCount: 0 });
  expect(delivered.attachmentContext?.contextText.match(/word word.*\n\n\[Only a part/g)).toHaveLength(3);
  expect(receipts()).toHaveLength(3);
});

it("fails a message whose attachments can't be kept or recorded", async () => {
  const { deliver, openServices, parts } = await start();
  const file = fileRef("a.txt", "A");
  // Only the first opening fails. The next delivery opens the services again, gets past that step
  // and then stops at the missing scope authority.
  openServices.mockRejectedValueOnce(new Error("The disk is full"));
  await expect(deliver([file])).rejects.toThrow("External runtime attachment services are unavailable");
  const unscoped = deliver([file], { scopeAuthority: undefined });
  await expect(unscoped).rejects.toThrow("External runtime attachment scope authority is unavailable");
  // The same file now goes through, which shows that neither failure before it has lasting
  // effects.
  expect(await deliver([file])).toHaveProperty("workingDirectory");
  // Without its table the receipt can't be written, and the delivery must fail rather than hand
  // over a file that isn't on record.
  parts.dbInfra.connectionManager
    .getConnection("agent-receipts.db")
    .run("DROP TABLE agent_attachment_receipts");
  await expect(deliver([file])).rejects.toThrow("Attachment receipt persistence failed");
});
