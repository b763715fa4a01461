import { messageOf } from "../../libs/message-of.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { deleteOldFiles } from "./delete-old-files.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.platform.temporary-files");

/** Much longer than anybody works with a temporary file. */
const LIFETIME_MS = 7 * 24 * 60 * 60_000;

/**
 * Deletes the temporary files that a crash has kept earlier runs from deleting. They can be as large as the user's
 * archives. Never fails.
 */
export async function removeForgottenFiles(
  folder: string,
  isAwaited: (path: string) => boolean = () => false,
): Promise<void> {
  await deleteOldFiles(folder, {
    changedBefore: Date.now() - LIFETIME_MS,
    isAwaited,
    onFailure: (error) =>
      logger.warn("Old temporary files could not be deleted", { folder, error: messageOf(error) }),
  });
}
