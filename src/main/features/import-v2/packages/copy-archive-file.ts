import { stat, utimes } from "node:fs/promises";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { copyLiveDatabase, hasWriteAheadLog, mergeLog } from "./copy-live-database.ts";

interface CopyOptions {
  /** Whether the copy of a database gets what still stands in the log beside it. That log is not copied then. */
  readonly mergesLog?: boolean;
}

/** Tells whether the file could be copied; it never throws. The copy is as old as the file, which may date its blocks. */
export async function copyArchiveFile(
  sourcePath: string,
  targetPath: string,
  { fsApi, tempDb, logger }: PipelineContext,
  { mergesLog = false }: CopyOptions = {},
): Promise<boolean> {
  try {
    if (!(await fsApi.exists(sourcePath))) {
      logger.warn("[SourceArchive] Source file not found for archive", { sourcePath });
      return false;
    }
    const source = fsApi.toPhysicalPath(sourcePath);
    const { atime, mtime } = await stat(source);
    if (mergesLog && (await hasWriteAheadLog(source))) {
      fsApi.validateWritable(targetPath);
      const target = fsApi.toPhysicalPath(targetPath);
      await copyLiveDatabase(source, target);
      mergeLog(target);
    } else await fsApi.copyFile(sourcePath, targetPath);
    await utimes(fsApi.toPhysicalPath(targetPath), atime, mtime);
    tempDb.recordEffectSync({
      effectType: "file_create",
      targetId: targetPath,
      filePath: targetPath,
      newState: { path: targetPath, type: "source_archive" },
    });
    return true;
  } catch (error) {
    logger.warn("[SourceArchive] Failed to copy source file", { sourcePath, error: messageOf(error) });
    return false;
  }
}
