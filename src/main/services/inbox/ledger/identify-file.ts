import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import type { FileIdentity } from "./candidate-ledger.ts";

/** Fails for whatever is no file, such as a link. */
export async function identifyFile(artifactPath: string): Promise<FileIdentity> {
  const stats = await lstat(artifactPath);
  if (!stats.isFile()) throw new Error(`Not a file: ${artifactPath}`);
  return toIdentity(artifactPath, stats);
}

export function toIdentity(artifactPath: string, { size, mtimeMs }: Stats): FileIdentity {
  return { artifactPath, sizeBytes: size, mtimeMs: Math.trunc(mtimeMs) };
}

export function isUnchanged(before: FileIdentity, now: FileIdentity | null | undefined): boolean {
  return now?.sizeBytes === before.sizeBytes && now.mtimeMs === before.mtimeMs;
}
