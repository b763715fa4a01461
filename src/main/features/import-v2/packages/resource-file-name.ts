import { getExtension } from "../../../filesystem/paths/mime-types.ts";

/**
 * The name under which a stored attachment lies: the SHA-256 of its bytes and the extension that it came with, if
 * any. It is joined to folder paths, so nothing else may pass.
 */
export const RESOURCE_FILENAME_PATTERN = /^[0-9a-f]{64}(?:\.[^./\\]*)?$/;

const SHA256_LENGTH = 64;

/**
 * What a stored file's name says of its bytes. Updates may give a file another extension, and whoever still goes by the
 * earlier one finds it by this.
 */
export function contentOf(hashFilename: string): string {
  return hashFilename.slice(0, SHA256_LENGTH);
}

/** Finds a name among these, or else that of a file with the same bytes. */
export function findNameAmong(names: readonly string[]): (hashFilename: string) => string | undefined {
  const exact = new Set(names);
  const byContent = new Map(names.map((name) => [contentOf(name), name]));
  return (hashFilename) => (exact.has(hashFilename) ? hashFilename : byContent.get(contentOf(hashFilename)));
}

/** What follows a name's last dot is an extension only when it could be one. */
const EXTENSION = /^\.[\w-]+$/;

/**
 * The name that importers give a file which is to be stored. One without an extension gets one: nothing would open the
 * stored file.
 */
export function storableNameOf(originalName: string): string {
  return EXTENSION.test(getExtension(originalName)) ? originalName : `${originalName}.bin`;
}

/** The address by which blocks refer to a stored file. */
export function resourceUriOf(sha256: string, originalName: string): string {
  return `res://${hashFilenameOf(sha256, storableNameOf(originalName))}`;
}

export function hashFilenameOf(sha256: string, originalName: string): string {
  return sha256 + getExtension(originalName);
}
