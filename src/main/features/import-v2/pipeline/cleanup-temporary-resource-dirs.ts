/*
 * Removes each distinct folder in turn and turns a failure into a warning, so a leftover folder
 * can't fail an import.
 */
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

/** Removes the folders into which a plugin has unpacked attachments. */
export async function cleanupTemporaryResourceDirs(
  dirs: readonly string[],
  { fsApi, logger }: Pick<PipelineContext, "fsApi" | "logger">,
): Promise<void> {
  // Blank paths are dropped, and the Set keeps a folder listed twice from being removed twice.
  for (const dir of new Set(dirs.filter((path) => path.trim() !== ""))) {
    try {
      await fsApi.rmdir(dir);
      logger.info("[CleanupStage] Cleaned up temporary resource directory", { dir });
    } catch (error) {
      const attributes = { dir, error: messageOf(error) };
      logger.warn("[CleanupStage] Failed to clean up temporary resource directory", attributes);
    }
  }
}
