import { z } from "zod";
import { messageOf } from "../../../libs/message-of.ts";
import type { HandlerContext, HandlerDefinition } from "./handler-registry.ts";

/** Deletes what inventories of folders have left behind. */
export const cleanupTempDatabases: HandlerDefinition<unknown, string[]> = {
  name: "cleanupTempDatabases",
  schema: z.unknown(),
  returnSchema: z.array(z.string()),
  handler: async (_payload, context) => {
    const deletedFiles: string[] = [];
    try {
      await deleteFiles(deletedFiles, context);
    } catch (error) {
      context.logger.error("Unexpected error during temp database cleanup", {
        error: messageOf(error),
        deletedSoFar: deletedFiles,
      });
    }
    return deletedFiles;
  },
};

async function deleteFiles(deletedFiles: string[], { executionId, logger }: HandlerContext): Promise<void> {
  const fileSystem = globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM;
  const tempDbFolderPath = fileSystem.joinPaths(fileSystem.getCommonUserPath("database"), "temp");
  logger.info("Starting temp database cleanup", { tempDbFolderPath, executionId });
  if (!(await fileSystem.checkIfFileOrFolderExists(tempDbFolderPath))) {
    logger.info("Temp database directory does not exist, nothing to clean", { tempDbFolderPath });
    return;
  }
  const files = fileSystem.readDirectorySync(tempDbFolderPath);
  if (files.length === 0) {
    logger.info("No files found in temp database directory", { tempDbFolderPath });
    return;
  }
  logger.info(`Found ${files.length} file(s) in temp database directory`, { fileCount: files.length, files });
  for (const filename of files) {
    const filePath = fileSystem.joinPaths(tempDbFolderPath, filename);
    try {
      await fileSystem.deleteFile(filePath);
      deletedFiles.push(filename);
      logger.debug("Successfully deleted temp database file", { filename, filePath });
    } catch (error) {
      const details = { filename, filePath, error: messageOf(error) };
      logger.warn("Failed to delete temp database file (skipping)", details);
    }
  }
  logger.info("Temp database cleanup completed", {
    totalFiles: files.length,
    deletedCount: deletedFiles.length,
    skippedCount: files.length - deletedFiles.length,
    deletedFiles,
  });
}
