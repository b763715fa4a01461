import { randomUUID } from "node:crypto";
import { z } from "zod";
import { CUSTODY_SHAPE, OptionalTextSchema } from "./attachment-grant.ts";

const OptionalCountSchema = z.int().nonnegative().nullable().default(null);

export const AttachmentReceiptSchema = z.object({
  ...CUSTODY_SHAPE,
  receiptId: z
    .string()
    .min(1)
    .default(() => randomUUID()),
  eventType: z.enum(["sent_to_external", "refused"]),
  /** Tells the attachments of one message apart. */
  attachmentId: z.string().min(1),
  /** Missing for what was refused. */
  grantId: OptionalTextSchema,
  mimeType: OptionalTextSchema,
  byteCount: OptionalCountSchema,
  tokenEstimate: OptionalCountSchema,
  /** Too short to recognise the content by it. */
  contentHashPrefix: z.string().max(16).nullable().default(null),
  refusalReason: OptionalTextSchema,
  /** What no receipt tells. */
  redaction: z.record(z.string(), z.string()),
  actionInvocationId: OptionalTextSchema,
});

/** What happened to an attachment once. */
export type AttachmentReceipt = Readonly<z.output<typeof AttachmentReceiptSchema>>;
