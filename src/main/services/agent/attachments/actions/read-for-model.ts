import { z } from "zod";
import type { WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import { refuseBeyondLimit } from "../../workspace/refuse-beyond-limit.ts";
import { DOCUMENT_TYPES } from "../extraction/document-types.ts";
import type { AttachmentServices } from "./attachment-action-deps.ts";

export const EncodingSchema = z.enum(["utf8", "base64"]);
type Encoding = z.output<typeof EncodingSchema>;

interface WantedForm {
  readonly maxBytes: number;
  readonly encoding: Encoding | undefined;
}

interface ReadFile {
  readonly byteCount: number;
  readonly encoding: Encoding;
  readonly content: string;
}

/** As with the question that a file was attached to, models get its text. */
export async function readForModel(
  { workspaceId, logicalPath, mimeType, originalName }: WorkspaceManifestEntry,
  { maxBytes, encoding: wanted }: WantedForm,
  { workspaceService }: AttachmentServices,
): Promise<ReadFile> {
  const isDocument = wanted !== "base64" && mimeType !== null && DOCUMENT_TYPES.has(mimeType);
  // A document's pictures take most of its room, and aren't read.
  const limit = isDocument ? {} : { maxBytes };
  const { bytes } = await workspaceService.readManifestFile({ workspaceId, logicalPath, ...limit });
  const byteCount = bytes.length;
  if (wanted !== "base64") {
    const { readFileText } = await import("../extraction/read-file-text.ts");
    const fileName = originalName ?? logicalPath;
    const { hasText, text } = await readFileText({
      buffer: bytes,
      fileName,
      mimeType: mimeType ?? undefined,
    });
    if (isDocument) refuseBeyondLimit(Buffer.byteLength(text), maxBytes);
    if (hasText || isDocument) return { byteCount, encoding: "utf8", content: text };
  }
  return { byteCount, encoding: "base64", content: bytes.toString("base64") };
}
