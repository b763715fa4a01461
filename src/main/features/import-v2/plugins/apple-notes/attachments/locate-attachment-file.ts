import { resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import type { AttachmentRow, MediaRow } from "../source/notes-rows.ts";
import type { AttachmentFolders, FoundFile } from "./local-attachment-folders.ts";

export interface AttachmentFileLocation {
  readonly success: boolean;
  readonly sourcePath?: string;
  readonly fileSize?: number;
  readonly mimeType?: string;
  readonly fallbackUsed?: boolean;
  readonly filename?: string;
  readonly generation?: string;
  readonly isTooLarge?: boolean;
  readonly error?: string;
}

export interface LocateOptions {
  readonly sizeLimit?: number | undefined;
  readonly includeFallback?: boolean;
}

/** Finds the file of an attachment, or the picture that Notes keeps of what has none, such as a drawing. */
export function locateAttachmentFile(
  attachment: AttachmentRow,
  media: MediaRow | undefined,
  folders: AttachmentFolders,
  account: string,
  { sizeLimit = Number.POSITIVE_INFINITY, includeFallback = true }: LocateOptions = {},
): AttachmentFileLocation {
  const identifier = attachment.ZIDENTIFIER ?? "";
  const mediaIdentifier = media?.ZIDENTIFIER ?? identifier;
  const filename = media?.ZFILENAME ?? attachment.ZFILENAME ?? `${identifier}.dat`;
  const file = folders
    .listFiles(account, "Media", mediaIdentifier)
    .find(({ name }) => isSameName(name, filename));
  const isTooLarge = file !== undefined && file.sizeBytes > sizeLimit;
  if (file && !isTooLarge) {
    const uti = attachment.ZTYPEUTI ?? "";
    const { mimeType } = resolveResourceIdentity({ originalName: filename, uti });
    return accept(file, { mimeType, filename, fallbackUsed: false });
  }
  if (isTooLarge && !folders.replacesLargeFiles) {
    const error = `File size ${file.sizeBytes} exceeds limit ${sizeLimit}`;
    return { success: false, isTooLarge, error };
  }
  const fallback = includeFallback
    ? folders.listFiles(account, "FallbackImages", identifier).find(({ sizeBytes }) => sizeBytes <= sizeLimit)
    : undefined;
  if (!fallback) return { success: false, isTooLarge, error: folders.lackOfFile };
  const { mimeType } = resolveResourceIdentity({ originalName: fallback.name });
  return accept(fallback, { mimeType, filename: fallback.name, fallbackUsed: true });
}

/** As on the disk of a Mac. */
const isSameName = (one: string, other: string): boolean =>
  one.normalize().toLowerCase() === other.normalize().toLowerCase();

const accept = (
  { path, sizeBytes, generation }: FoundFile,
  facts: Pick<AttachmentFileLocation, "mimeType" | "filename" | "fallbackUsed">,
): AttachmentFileLocation => ({ success: true, sourcePath: path, fileSize: sizeBytes, generation, ...facts });
