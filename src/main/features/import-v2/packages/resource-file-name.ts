import { getExtension } from "../../../filesystem/paths/mime-types.ts";

/**
 * The name under which a stored attachment lies: the SHA-256 of its bytes and the extension that it came with, if
 * any. It is joined to folder paths, so nothing else may pass.
 */
export const RESOURCE_FILENAME_PATTERN = /^[0-9a-f]{64}(?:\.[^./\\]*)?$/;

export function hashFilenameOf(sha256: string, originalName: string): string {
  return sha256 + getExtension(originalName);
}
