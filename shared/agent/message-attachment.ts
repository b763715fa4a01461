import { z } from "zod";
import type { AttachmentRef } from "./attachment-ref.ts";

/** What went with a question, as its conversation remembers it. */
export const MessageAttachmentSchema = z.object({
  kind: z.enum(["file", "image", "block", "resource", "folder"]),
  name: z.string(),
  mimeType: z.string().optional(),
  sizeBytes: z.number().optional(),
  /** Of an entry. */
  blockId: z.string().optional(),
  /** Under which its file is kept. Missing where the model could not take it. */
  grantId: z.string().optional(),
  /** There was more than the model takes at once, so it got nothing of what went with the question. */
  isTooMuch: z.boolean().optional(),
  /** Whether whoever got only its beginning can read on. Missing where it was sent whole. */
  canBeReadOn: z.boolean().optional(),
});
export type MessageAttachment = z.infer<typeof MessageAttachmentSchema>;

/** Without the content. */
export function toMessageAttachment(ref: AttachmentRef): MessageAttachment {
  const { type: kind, display } = ref;
  if (ref.type === "block") {
    return { kind, name: display ?? "Entry", blockId: String(ref.blockId) };
  }
  const upload =
    ref.type === "file" ? ref.pendingUpload : ref.type === "image" ? ref.source.upload : undefined;
  if (!upload) return { kind, name: display ?? "Attachment" };
  const { data, fileName, mimeType } = upload;
  return {
    kind,
    name: display ?? fileName,
    ...(mimeType && { mimeType }),
    ...(data && { sizeBytes: sizeOfBase64(data) }),
  };
}

function sizeOfBase64(data: string): number {
  const padding = data.endsWith("==") ? 2 : data.endsWith("=") ? 1 : 0;
  return Math.floor((data.length * 3) / 4) - padding;
}
