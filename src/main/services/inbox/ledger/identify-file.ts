import { lstat } from "node:fs/promises";
import type { FileIdentity } from "./candidate-ledger.ts";

/** Fails for whatever is no file, such as a link. */
export async function identifyFile(artifactPath: string): Promise<FileIdentity> {
  const stats = await lstat(artifactPath);
  if (!stats.isFile()) throw new Error(`Not a file: ${artifactPath}`);
  return { artifactPath, sizeBytes: stats.size, mtimeMs: Math.trunc(stats.mtimeMs) };
}
