/*
 * Adds up what copying an import's source will cost, leaving the cost of each file to `CopyCosts`.
 * Single files and lists are counted directly, a directory is walked with its exclusions applied.
 * Without an archive the sum is 0.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { SourceArchiveDescriptor } from "../framework/source-archive.ts";
import { createArchiveExclusion } from "./archive-exclusion.ts";
import type { CopyCosts } from "./copy-costs.ts";

/** How many bytes the copy of an import's source takes. */
export async function measureSourceArchive(
  archive: SourceArchiveDescriptor | undefined,
  costs: CopyCosts,
  context: PipelineContext,
): Promise<number> {
  switch (archive?.type) {
    case "file":
    case "archive":
      return costs.ofFile(archive.file.sourcePath);
    case "files":
      return archive.files.reduce((total, { sourcePath }) => total + costs.ofFile(sourcePath), 0);
    case "directory":
      return measureArchiveDirectory(archive.sourcePath, archive.excludePatterns ?? [], costs, context);
    default:
      return 0;
  }
}

async function measureArchiveDirectory(
  folder: string,
  excludePatterns: readonly string[],
  costs: CopyCosts,
  context: PipelineContext,
): Promise<number> {
  const isExcluded = createArchiveExclusion(excludePatterns, folder, context);
  const folders = [context.fsApi.toPhysicalPath(folder)];
  let total = 0;
  // The list grows during the loop, which also visits what is appended: subfolders are reached
  // without recursion.
  for (const path of folders) {
    context.cancellationToken.throwIfCancelled();
    // A folder that can't be listed counts as empty instead of failing the measurement.
    for (const entry of await readdir(path, { withFileTypes: true }).catch(() => [])) {
      if (isExcluded(entry)) continue;
      // Symbolic links are neither to a `Dirent`, so they aren't followed or counted. An excluded
      // folder never gets here, which leaves out its contents too.
      if (entry.isDirectory()) folders.push(join(path, entry.name));
      else if (entry.isFile()) total += costs.ofFile(join(path, entry.name));
    }
  }
  return total;
}
