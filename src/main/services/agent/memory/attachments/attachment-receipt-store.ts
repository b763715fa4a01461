/*
 * Binds the generic record table to the receipts, keyed by receiptId, with redaction kept as JSON.
 * Saving a known id again replaces that receipt.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { AttachmentReceiptSchema } from "./attachment-receipt.ts";
import { RecordTable } from "./record-table.ts";

export class AttachmentReceiptStore extends RecordTable<typeof AttachmentReceiptSchema.shape> {
  constructor(connect: () => QueryConnection) {
    super(connect, {
      table: "agent_attachment_receipts",
      key: "receiptId",
      schema: AttachmentReceiptSchema,
      jsonFields: ["redaction"],
    });
  }
}
