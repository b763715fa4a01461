import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

/** Tells whether the file could be copied; it never throws. */
export async function copyArchiveFile(
  sourcePath: string,
  targetPath: string,
  { fsApi, tempDb, logger }: PipelineContext,
): Promise<boolean> {
  try {
    if (!(await fsApi.exists(sourcePath))) {
      logger.warn("[SourceArchive] Source file not found for archive", { sourcePath });
      return false;
    }
    await fsApi.copyFile(sourcePath, targetPath);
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
