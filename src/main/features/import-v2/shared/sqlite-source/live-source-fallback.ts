import { statSync } from "node:fs";
import { basename } from "node:path";
import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";

interface ArchivedManifest {
  readonly archive: { readonly type: string; readonly file?: { readonly name: string } | undefined };
}

export interface SqliteLiveSource {
  /** What is known of the source as it was archived, if anything. */
  readonly archivedManifest: ArchivedManifest | null | undefined;
  /** An archive under another name came from elsewhere than this machine. */
  readonly expectedArchiveName: string;
  readonly resolveDefaultPath: () => string | null | undefined;
  readonly mimeType: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.live-source");

/** The database of this machine's own program, to be read again in place of its archived copy. */
export function buildSqliteLiveSourceFallback({
  archivedManifest,
  expectedArchiveName,
  resolveDefaultPath,
  mimeType,
}: SqliteLiveSource): { source: ImportSource } | null {
  const archive = archivedManifest?.archive;
  if (archive?.type !== "file" || archive.file?.name !== expectedArchiveName) return null;
  try {
    const path = resolveDefaultPath();
    if (!path) return null;
    return { source: { type: "file", path, name: basename(path), size: statSync(path).size, mimeType } };
  } catch (error) {
    logger.info("The archived copy is read: this machine's own database is out of reach", {
      name: expectedArchiveName,
      error: messageOf(error),
    });
    return null;
  }
}
