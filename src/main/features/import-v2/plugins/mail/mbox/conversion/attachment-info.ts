import { hash } from "node:crypto";
import type { AttachmentInfo } from "./email-message.ts";

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ["application/pdf", ".pdf"],
  ["application/msword", ".doc"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", ".docx"],
  ["application/vnd.ms-excel", ".xls"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", ".xlsx"],
  ["application/vnd.ms-powerpoint", ".ppt"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", ".pptx"],
  ["application/zip", ".zip"],
  ["application/x-rar-compressed", ".rar"],
  ["application/x-tar", ".tar"],
  ["application/x-gzip", ".gz"],
  ["application/x-7z-compressed", ".7z"],
  ["image/jpeg", ".jpg"],
  ["image/png", ".png"],
  ["image/gif", ".gif"],
  ["image/webp", ".webp"],
  ["image/svg+xml", ".svg"],
  ["image/tiff", ".tiff"],
  ["image/bmp", ".bmp"],
  ["text/plain", ".txt"],
  ["text/html", ".html"],
  ["text/css", ".css"],
  ["text/javascript", ".js"],
  ["text/csv", ".csv"],
  ["audio/mpeg", ".mp3"],
  ["audio/wav", ".wav"],
  ["audio/ogg", ".ogg"],
  ["video/mp4", ".mp4"],
  ["video/mpeg", ".mpeg"],
  ["video/quicktime", ".mov"],
  ["video/webm", ".webm"],
]);

/** The extension for a part without a name. A type that isn't listed gets that of the first of its kind. */
export function getExtensionFromMimeType(mimeType: string): string {
  const known = EXTENSIONS.get(mimeType);
  if (known) return known;
  const [kind = ""] = mimeType.split("/", 1);
  const related = [...EXTENSIONS].find(
    ([type]) => mimeType.startsWith(`${kind}/`) && type.startsWith(`${kind}/`),
  );
  return related?.[1] ?? ".bin";
}

/** `position` counts the attachments of the mail from 0. */
export function createAttachmentInfo(
  filename: string | null,
  contentType: string,
  content: Buffer,
  contentId: string | null,
  position: number,
): AttachmentInfo {
  return {
    filename: filename || `attachment-${position + 1}${getExtensionFromMimeType(contentType)}`,
    contentType,
    size: content.length,
    contentId,
    contentHash: calculateContentHash(content),
  };
}

/** Vaults name attachments by this hash, so it stays: of the bytes as characters, each written in UTF-8. */
export function calculateContentHash(content: Buffer): string {
  return hash("md5", content.toString("latin1"));
}
