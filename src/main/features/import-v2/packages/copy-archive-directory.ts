import { readdir, stat } from "node:fs/promises";
import { join, relative } from "node:path";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { createArchiveExclusion } from "./archive-exclusion.ts";
import { copyArchiveFile } from "./copy-archive-file.ts";

export interface CopiedDirectory {
  readonly filesCopied: number;
  readonly bytesCopied: number;
  readonly filesSkipped: number;
  /** Below the folder: links, and what could not be read. */
  readonly leftOut: readonly string[];
}

/**
 * Copies a folder with all that lies in it but what the patterns exclude. Links are left out. Only for a required
 * archive does a folder that can't be read end the copy.
 */
export async function copyArchiveDirectory(
  sourceDir: string,
  targetDir: string,
  excludePatterns: readonly string[],
  context: PipelineContext,
  required: boolean,
): Promise<CopiedDirectory> {
  const { fsApi, logger } = context;
  const isExcluded = createArchiveExclusion(excludePatterns, sourceDir, context);
  const ownFolder = await stat(targetDir);
  const copied = { filesCopied: 0, bytesCopied: 0, filesSkipped: 0 };
  const leftOut: string[] = [];
  const leaveOut = (target: string) => leftOut.push(relative(targetDir, target));

  const copyEntry = async (source: string, target: string, isDirectory: boolean): Promise<void> => {
    if (isDirectory) {
      // The vault may lie within the folder: the copy must not copy itself.
      const { dev, ino } = await stat(source);
      if (dev === ownFolder.dev && ino === ownFolder.ino) return;
      await fsApi.mkdir(target);
      await copyFolder(source, target);
    } else if (await copyArchiveFile(source, target, context)) {
      copied.filesCopied += 1;
      copied.bytesCopied += (await fsApi.stat(source)).size;
    } else {
      copied.filesSkipped += 1;
      leaveOut(target);
    }
  };

  const copyFolder = async (source: string, target: string): Promise<void> => {
    try {
      fsApi.validateReadable(source);
      for (const entry of await readdir(source, { withFileTypes: true })) {
        if (isExcluded(entry)) continue;
        if (entry.isSymbolicLink()) leaveOut(join(target, entry.name));
        if (!entry.isDirectory() && !entry.isFile()) continue;
        await copyEntry(join(source, entry.name), join(target, entry.name), entry.isDirectory());
      }
    } catch (error) {
      const message = messageOf(error);
      logger.warn("[SourceArchive] Error during directory copy", { source, error: message });
      copied.filesSkipped += 1;
      leaveOut(target);
      if (required) {
        throw new Error(`Required source archive directory copy failed: ${message}`, { cause: error });
      }
    }
  };

  await copyFolder(fsApi.toPhysicalPath(sourceDir), targetDir);
  return { ...copied, leftOut };
}
