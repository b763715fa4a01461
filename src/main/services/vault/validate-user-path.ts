import { lstat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import { PathBlacklist } from "../../filesystem/guards/path-blacklist.ts";
import { presumedLocation } from "../../filesystem/guards/real-location.ts";

/** The longest path that common systems take. */
export const MAX_PATH_LENGTH = 4096;

/** Gives the absolute path that a user means, or fails with what is wrong with it. */
export function validateUserPath(rawPath: string): string {
  if (!rawPath?.trim()) throw new Error("Path cannot be empty");
  if (rawPath.length > MAX_PATH_LENGTH) throw new Error("Path exceeds maximum allowed length");
  if (!isAbsolute(rawPath)) throw new Error("Path must be absolute");
  const path = resolve(rawPath);
  if (path.includes("..")) throw new Error("Path contains invalid traversal sequences");
  if (path.includes("\0")) throw new Error("Path contains invalid characters");
  return path;
}

/** As `validateUserPath`, for a place where a vault may keep its data. It need not exist yet. */
export async function validateUserPathStrict(rawPath: string): Promise<string> {
  const path = validateUserPath(rawPath);
  const entry = await lstat(path).catch(() => undefined);
  if (entry?.isSymbolicLink()) throw new Error("Symbolic links are not allowed as vault data paths");
  PathBlacklist.validate(path, "write");
  // A folder above it may be a link.
  PathBlacklist.validate(await presumedLocation(path), "write");
  return path;
}
