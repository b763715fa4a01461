import { LinkPreviewLocalUriSchema } from "../../../../shared/link-previews/link-preview.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ResolveLinkPreviewResourceUri } from "./queries/tree-cover-addresses.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The connection is asked for anew each time: it may be closed while a file is looked for. */
export function createAddressFinder(
  files: Pick<FileSystemAPI, "validateForWindow">,
  connectVault: () => QueryConnection,
): ResolveLinkPreviewResourceUri {
  return async (sha256) => {
    const stored = connectVault().get<{ path: string }>(
      "SELECT storage_path AS path FROM link_preview_resource WHERE sha256 = ?",
      sha256,
    );
    if (!stored) return undefined;
    const { validPath, fullPath } = await files.validateForWindow(stored.path);
    if (!validPath || !LinkPreviewLocalUriSchema.safeParse(fullPath).success) return undefined;
    noteUse(connectVault(), sha256);
    return fullPath;
  };
}

/** Waits for nobody: an import may be writing for long, and meanwhile the whole application would stand still. */
function noteUse(vault: QueryConnection, sha256: string): void {
  const timeoutMs = vault.raw.pragma("busy_timeout", { simple: true });
  vault.raw.pragma("busy_timeout = 0");
  try {
    vault.run("UPDATE link_preview_resource SET last_used_at = ? WHERE sha256 = ?", Date.now(), sha256);
  } catch (error) {
    logger.debug("The use of a link preview's picture was not noted", { sha256, error: messageOf(error) });
  } finally {
    vault.raw.pragma(`busy_timeout = ${timeoutMs}`);
  }
}
