import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { streamingFileHash } from "../streaming-file-hash.ts";

/** Nothing for a file that can't be read. */
export async function checksumOfFile(
  { sourcePath, checksum }: ArchivedSourceFile,
  { cancellationToken, fsApi, logger }: Pick<PluginContext, "cancellationToken" | "fsApi" | "logger">,
): Promise<string | undefined> {
  if (checksum !== undefined) return checksum;
  cancellationToken.throwIfCancelled();
  try {
    return (await streamingFileHash(sourcePath, fsApi)).sha256;
  } catch (error) {
    logger.warn("The checksum of a chosen file could not be taken", { error: messageOf(error) });
    return undefined;
  }
}
