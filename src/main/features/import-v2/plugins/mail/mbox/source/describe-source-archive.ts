/*
 * Describes the source of an import for archiving, either as one file or as a folder with its
 * total size. A path that can't be read still gets a descriptor: the failure is logged and the
 * size becomes 0. The size of a folder comes from calculateDirectorySize and sizeOf, which call
 * each other on the way down. They pass along the depth and the real paths above, and these two
 * stop the descent into links that lead back.
 */
import { realpath } from "node:fs/promises";
import { messageOf } from "../../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import type { SourceArchiveDescriptor } from "../../../../framework/source-archive.ts";

type Context = Pick<PluginContext, "fsApi" | "logger">;

/**
 * The starting folder has depth 0, so folders at depth 64 are still read and those at 65 count as
 * 0.
 */
export const DIRECTORY_SIZE_MAX_DEPTH = 64;

/** The archive is kept whole: nothing else holds its messages as they were. */
export async function describeSourceArchive(
  sourcePath: string,
  isAppleMailDirectory: boolean,
  context: Context,
): Promise<SourceArchiveDescriptor> {
  const { fsApi, logger } = context;
  const stats = await fsApi.stat(sourcePath).catch((error) => {
    const details = { sourcePath, error: messageOf(error) };
    logger.warn("[Mbox] Failed to stat source path for archive", details);
    return undefined;
  });
  const common = { containsEmbeddedMedia: true, required: true };
  const name = fsApi.basename(sourcePath);
  // When stat failed, only the caller's flag can make this a directory. Without it, the source is
  // described as a file of 0 bytes.
  if (!(stats?.isDirectory() || isAppleMailDirectory)) {
    const sizeBytes = stats?.size ?? 0;
    logger.info("[Mbox] getSourceArchive (file)", { name, sizeBytes, required: true });
    const file = { name, sizeBytes, sourcePath };
    return { type: "file", file, ...common, description: "Mbox email archive file" };
  }
  // This catches a failure to list the top folder itself. Failures further down are already
  // counted as 0 by the loop that adds up the entries.
  const totalSizeBytes = await calculateDirectorySize(sourcePath, context).catch((error) => {
    const details = { sourcePath, error: messageOf(error) };
    logger.warn("[Mbox] Failed to calculate directory size for archive", details);
    return 0;
  });
  const details = { dirName: name, totalSizeBytes, isAppleMailDirectory, required: true };
  logger.info("[Mbox] getSourceArchive (directory)", details);
  return {
    type: "directory",
    sourcePath,
    dirName: name,
    totalSizeBytes,
    ...common,
    excludePatterns: [".DS_Store", "*.tmp", "Thumbs.db"],
    description: isAppleMailDirectory ? "Apple Mail .mbox directory package" : "Mbox email directory",
  };
}

/** In bytes. `ancestors` are the real paths of the folders on the way down, to notice a link that leads back. */
export async function calculateDirectorySize(
  path: string,
  context: Context,
  depth = 0,
  ancestors: ReadonlySet<string> = new Set(),
): Promise<number> {
  const { fsApi, logger } = context;
  if (depth > DIRECTORY_SIZE_MAX_DEPTH) {
    logger.warn("[Mbox] Directory size recursion depth limit reached", { path, depth });
    return 0;
  }
  const canonicalPath = await resolveCanonicalDirectoryPath(path, context);
  if (ancestors.has(canonicalPath)) {
    logger.warn("[Mbox] Skipping recursive directory cycle", { path, canonicalPath });
    return 0;
  }
  // A new set for each folder holds just the way down to it. With one shared set, a folder reached
  // through two siblings would be mistaken for a cycle.
  const below = new Set([...ancestors, canonicalPath]);
  let total = 0;
  for (const name of await fsApi.readdir(path)) {
    // An entry that vanishes or can't be read adds nothing, and the rest is still measured.
    total += await sizeOf(`${path}/${name}`, context, depth, below).catch(() => 0);
  }
  return total;
}

async function sizeOf(
  path: string,
  context: Context,
  depth: number,
  ancestors: ReadonlySet<string>,
): Promise<number> {
  const stats = await context.fsApi.stat(path);
  if (stats.isDirectory()) return calculateDirectorySize(path, context, depth + 1, ancestors);
  // What is neither folder nor file, such as a socket, has no size to count.
  return stats.isFile() ? stats.size : 0;
}

export async function resolveCanonicalDirectoryPath(path: string, { fsApi }: Context): Promise<string> {
  const physicalPath = fsApi.toPhysicalPath(path);
  // If the path can't be resolved, it stands for itself. A cycle may then go unnoticed here, but
  // the depth limit still ends it.
  return realpath(physicalPath).catch(() => physicalPath);
}
