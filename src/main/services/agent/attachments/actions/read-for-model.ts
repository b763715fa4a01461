import { isUtf8 } from "node:buffer";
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

const TEXTUAL = /^(?:text\/|application\/(?:json|xml|yaml|javascript)$|.*\+(?:json|xml)$)/;

/** Models can't read the bytes of a document. As with the question that it was attached to, they get its text. */
export async function readForModel(
  entry: WorkspaceManifestEntry,
  { maxBytes, encoding: wanted }: WantedForm,
  { workspaceService }: AttachmentServices,
): Promise<ReadFile> {
  const { workspaceId, logicalPath, mimeType } = entry;
  const file = { workspaceId, logicalPath };
  if (wanted !== "base64" && mimeType !== null && DOCUMENT_TYPES.has(mimeType)) {
    const { bytes } = await workspaceService.readManifestFile(file);
    const content = await extractText(entry, bytes);
    // A document's pictures take most of its room, and aren't read.
    refuseBeyondLimit(Buffer.byteLength(content), maxBytes);
    return { byteCount: bytes.length, encoding: "utf8", content };
  }
  const { bytes } = await workspaceService.readManifestFile({ ...file, maxBytes });
  const isTextual = mimeType === null ? isUtf8(bytes) : TEXTUAL.test(mimeType);
  const encoding = wanted !== "base64" && isTextual ? "utf8" : "base64";
  return { byteCount: bytes.length, encoding, content: bytes.toString(encoding) };
}

async function extractText(
  { originalName, logicalPath, mimeType }: WorkspaceManifestEntry,
  buffer: Buffer,
): Promise<string> {
  const { extractInThread } = await import("../extraction/extract-in-thread.ts");
  return extractInThread({ buffer, fileName: originalName ?? logicalPath, mimeType: mimeType ?? undefined });
}
