import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** The newest event of a datastore, whose folder has its latest attachments. The path is a virtual one. */
export async function findHighestEventNumber(
  fsApi: Pick<FileSystemAPI, "exists" | "listDirectory">,
  eventsBasePath: string,
  requestId: string,
  logger: NamedLogger,
): Promise<number | null> {
  const details = { requestId, eventsBasePath };
  try {
    if (!(await fsApi.exists(eventsBasePath))) {
      logger.debug("[findHighestEventNumber] Events directory does not exist", details);
      return null;
    }
    const entries = await fsApi.listDirectory(eventsBasePath);
    const numbers = entries.filter((name) => /^\d+$/.test(name)).map(Number);
    if (numbers.length === 0) {
      const message = "[findHighestEventNumber] No numbered event directories found";
      logger.debug(message, { ...details, entries });
      return null;
    }
    const highest = numbers.reduce((a, b) => Math.max(a, b));
    logger.debug("[findHighestEventNumber] Found highest event number", { ...details, highest });
    return highest;
  } catch (error) {
    const message = "[findHighestEventNumber] Error listing events directory";
    logger.warn(message, { ...details, error: messageOf(error) });
    return null;
  }
}
