import { z } from "zod";
import { MOST_BYTES_READ } from "../../receipts/project-resolved-bytes.ts";
import type { WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import { refuseBeyondLimit } from "../../workspace/refuse-beyond-limit.ts";
import { DOCUMENT_TYPES } from "../extraction/document-types.ts";
import type { AttachmentServices } from "./attachment-action-deps.ts";

export const EncodingSchema = z.enum(["utf8", "base64"]);
type Encoding = z.output<typeof EncodingSchema>;

interface WantedForm {
  readonly maxBytes?: number | undefined;
  readonly encoding?: Encoding | undefined;
  /** From which character on. Without it, the whole file is wanted. */
  readonly offset?: number | undefined;
}

interface ReadFile {
  readonly byteCount: number;
  readonly encoding: Encoding;
  readonly content: string;
  /** Where the text goes on, if only a part of it was wanted. */
  readonly nextOffset?: number | undefined;
}

export const DEFAULT_MAX_BYTES = 256 * 1024;

/** As with the question that a file was attached to, models get its text. */
export async function readForModel(
  entry: WorkspaceManifestEntry,
  wanted: WantedForm,
  { workspaceService }: AttachmentServices,
): Promise<ReadFile> {
  const { workspaceId, logicalPath, mimeType, originalName } = entry;
  const { encoding, offset } = wanted;
  const isPart = offset !== undefined;
  const maxBytes = wanted.maxBytes ?? (isPart ? MOST_BYTES_READ : DEFAULT_MAX_BYTES);
  const isDocument = encoding !== "base64" && mimeType !== null && DOCUMENT_TYPES.has(mimeType);
  // A document's pictures take most of its room, and aren't read. What is read in parts may be of any length.
  const limit = isDocument || isPart ? {} : { maxBytes };
  const { bytes } = await workspaceService.readManifestFile({ workspaceId, logicalPath, ...limit });
  const byteCount = bytes.length;
  if (encoding !== "base64") {
    const { readFileText } = await import("../extraction/read-file-text.ts");
    const file = { buffer: bytes, fileName: originalName ?? logicalPath, mimeType: mimeType ?? undefined };
    const { hasText, text, length } = await readFileText({
      ...file,
      ...(isPart && { offset, mostBytes: maxBytes }),
    });
    if (!isPart && isDocument) refuseBeyondLimit(Buffer.byteLength(text), maxBytes);
    const end = (offset ?? 0) + text.length;
    const nextOffset = isPart && end < length ? end : undefined;
    if (hasText || isDocument) return { byteCount, encoding: "utf8", content: text, nextOffset };
  }
  refuseBeyondLimit(byteCount, maxBytes);
  return { byteCount, encoding: "base64", content: bytes.toString("base64") };
}
