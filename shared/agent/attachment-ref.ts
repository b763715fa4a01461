/*
 * Checks at run time what goes with a message, picking one of five shapes by its `type`. Files and
 * images can carry their content along as Base64 text, whereas blocks, resources and folders are
 * only pointed at.
 */
import { z } from "zod";

export const PendingUploadSchema = z.object({
  /** Base64 text. */
  data: z.string(),
  fileName: z.string(),
  mimeType: z.string(),
});
export type PendingUpload = z.infer<typeof PendingUploadSchema>;

/** What its label calls it. */
const display = z.string().optional();

/** Something that goes with a message to the assistant. */
export const AttachmentRefSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("file"),
    display,
    pendingUpload: PendingUploadSchema.optional(),
    processingMode: z.enum(["full", "summary", "metadata"]).optional(),
  }),
  z.object({
    type: z.literal("image"),
    display,
    source: z.looseObject({ type: z.string(), upload: PendingUploadSchema.optional() }),
    multiModal: z.boolean().optional(),
  }),
  z.object({
    type: z.literal("block"),
    display,
    blockId: z.union([z.string().min(1), z.number()]),
    includeText: z.boolean().optional(),
    includeMetadata: z.boolean().optional(),
    summarize: z.boolean().optional(),
    maxTokens: z.number().optional(),
  }),
  z.object({ type: z.literal("resource"), display, resourceUri: z.string() }),
  z.object({ type: z.literal("folder"), display, path: z.string() }),
]);
/**
 * Narrow by `type` before reading a field of one shape. A block's id may be a number or text, so 7
 * and "7" both pass and have to be brought to one form before they are compared.
 */
export type AttachmentRef = z.infer<typeof AttachmentRefSchema>;
