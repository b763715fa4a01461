/*
 * Checks the receipt service against a real store with a mocked publisher: what is kept and
 * announced on success, and how the two failure policies differ when a receipt can't be kept. Both
 * tests open their own service and start from the same valid input.
 */
import { expect, it, vi } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { AttachmentReceiptService, type NewAttachmentReceipt } from "./attachment-receipt-service.ts";
import { AttachmentReceiptStore } from "./attachment-receipt-store.ts";

/**
 * Leaves out optional fields such as mimeType, so the first test can see the schema's null.
 */
const SENT: NewAttachmentReceipt = {
  receiptId: "receipt-1",
  eventType: "sent_to_external",
  attachmentId: "attachment-1",
  vaultId: "vault-1",
  threadId: "thread-1",
  actorId: "ada",
  actorType: "user",
  grantId: "grant-1",
  sourceKind: "pending_upload",
  custodyTier: "workspace_projection",
  byteCount: 12,
  runtimeBackend: "codex",
  destination: "external_runtime",
};

async function openReceipts() {
  const { connection } = await applicationDatabase("agent-receipts");
  const store = new AttachmentReceiptStore(() => connection);
  const publish = vi.fn();
  return { connection, store, publish, receipts: new AttachmentReceiptService(store, { publish }) };
}

it("keeps what happened, and nothing of the content", async () => {
  const { store, publish, receipts } = await openReceipts();
  // The extra member gets past the type because it comes through a variable, so only the service
  // can keep the text out.
  const input = { ...SENT, redaction: { content: "Dear Ada" } };
  const answer = await receipts.persistReceipt(input, "agent-pre-commit");
  const receipt = await store.get("receipt-1");
  expect(answer).toEqual({ ok: true, receipt });
  expect(receipt).toMatchObject({ redaction: { content: "omitted" }, byteCount: 12, mimeType: null });
  expect(publish).toHaveBeenCalledWith(expect.objectContaining({ type: "agent.attachment.sent" }));
  expect(await store.get("receipt-2")).toBeNull();
});

it("stops whoever may not go on without a receipt, and only them", async () => {
  const { connection, receipts } = await openReceipts();
  const failure = { message: "Attachment receipt persistence failed", cause: expect.any(Error) };
  // Runs one input under both policies: the first must reject, the second must answer with the
  // same failure.
  const expectFailures = async (input: NewAttachmentReceipt) => {
    const failurePolicy = "agent-pre-commit";
    await expect(receipts.persistReceipt(input, failurePolicy)).rejects.toMatchObject({
      ...failure,
      failurePolicy,
    });
    const answer = await receipts.persistReceipt(input, "best-effort");
    expect(answer).toMatchObject({ ok: false, error: failure });
  };
  // Fails in the schema, before the store is reached.
  await expectFailures({ ...SENT, byteCount: -1 });
  // Without its table the save itself fails, though the input is valid.
  connection.run("DROP TABLE agent_attachment_receipts");
  await expectFailures(SENT);
});
