/*
 * Builds the file name for an attachment from its entry id, a readable piece of its name and an
 * extension. The original name is preferred to the last part of the resource's URI, and a known
 * MIME type to the name's own extension.
 */
import { extname, posix } from "node:path";

const EXTENSIONS: Readonly<Record<string, string>> = {
  "application/json": ".json",
  "application/pdf": ".pdf",
  "image/jpeg": ".jpg",
  "image/png": ".png",
  "text/markdown": ".md",
  "text/plain": ".txt",
};
const LONGEST_STEM = 40;

export interface MaterializedFile {
  readonly entryId: string;
  readonly mimeType?: string | null | undefined;
  readonly originalName?: string | null | undefined;
  readonly resourceUri?: string | null | undefined;
}

/** A name that no other attachment has, from which an agent can still tell what the file is. */
export function nameMaterializedFile({
  entryId,
  mimeType,
  originalName,
  resourceUri,
}: MaterializedFile): string {
  const name = originalName || posix.basename(resourceUri ?? "");
  const ownExtension = /^\.[a-z0-9]{1,10}$/i.exec(extname(name))?.[0] ?? "";
  const stem = name.slice(0, name.length - ownExtension.length).match(/[\p{L}\p{N}]+/gu) ?? [];
  // Counted by code points, so the cut can't split a surrogate pair.
  const readable = [...stem.join("-")].slice(0, LONGEST_STEM).join("");
  // With the id "e1", "Q3 report.PDF" of type application/pdf becomes "e1-Q3-report.pdf".
  return [entryId, readable].filter(Boolean).join("-") + (mimeTypeToExtension(mimeType) || ownExtension);
}

export function mimeTypeToExtension(mimeType: string | null | undefined): string {
  return mimeType && Object.hasOwn(EXTENSIONS, mimeType) ? EXTENSIONS[mimeType]! : "";
}
