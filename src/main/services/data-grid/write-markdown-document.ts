import { randomUUID } from "node:crypto";
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import { createStageLogger } from "../../features/import-v2/pipeline/create-stage-logger.ts";
import { ExportFolder } from "../export/export-folder.ts";
import { ExportService } from "../export/export-service.ts";
import type { ExportInput } from "../export/pipeline/export-input.ts";
import { noteRunningExport } from "../export/runs/running-exports.ts";

export interface DocumentInVault {
  readonly vault: Pick<UserVault, "id" | "path" | "databasePath" | "connect">;
  readonly rootId: number;
  readonly logger: NamedLogger;
}

export interface MarkdownDocument {
  readonly path: string;
  /** Files that the document shows and that the vault has lost. */
  readonly missingFiles: number;
}

const TEMP_FOLDER = join(tmpdir(), "kestrune-exports");
/** No text can be much longer. */
const MOST_COPIED_BYTES = 250_000_000;
const DATASTORE = `
  SELECT guid AS datastoreGuid, name AS datastoreName
  FROM block JOIN datastore ON datastore._id = block.datastore WHERE block._id = ?`;

/**
 * The export of this one document, somewhere in the folder, with `resources` beside it if it shows files and may.
 * `movesTo` is the folder in which these lie in the end.
 */
export async function writeMarkdownDocument(
  { vault, rootId, logger }: DocumentInVault,
  folder: string,
  { isWithoutFiles = false, movesTo }: Pick<ExportInput, "isWithoutFiles" | "movesTo"> = {},
): Promise<MarkdownDocument> {
  const datastore = vault.connect().get<{ datastoreGuid: string; datastoreName: string }>(DATASTORE, rootId);
  if (!datastore) throw new Error("The document is no longer in the vault");
  const service = new ExportService({
    dbPath: vault.databasePath,
    vaultPath: vault.path,
    vaultId: vault.id,
    tempDir: TEMP_FOLDER,
    createLogger: () => createStageLogger(logger, "export"),
  });
  const { datastoreGuid, datastoreName } = datastore;
  const name = nameSource(datastoreName);
  const sources = [{ datastoreGuid, datastoreName: name }];
  const release = noteRunningExport({ vaultId: vault.id, name, sources });
  const { success, errors, outputPath, statistics } = await service
    .export({
      caller: { type: "internal", reason: "document" },
      datastoreId: datastoreGuid,
      datastoreName: "document",
      targetFormat: "markdown",
      outputPath: folder,
      isSingleDocument: true,
      isWithoutFiles,
      ...(movesTo !== undefined && { movesTo }),
      options: { includeMetadata: false, referenceStrategy: "preserve", markdownHtmlPassthrough: true },
      selection: { type: "block-ids", blockIds: [rootId], hierarchy: { mode: "descendants" } },
    })
    .finally(release);
  const document = success && (await readdir(outputPath)).find((file) => file.endsWith(".md"));
  if (!document) throw new Error(errors[0]?.message ?? "The document could not be written");
  return { path: join(outputPath, document), missingFiles: statistics.missingFiles };
}

/** For the clipboard, which takes a text as a whole. */
export async function readMarkdownDocument(document: DocumentInVault): Promise<string> {
  const folder = await ExportFolder.create(TEMP_FOLDER, randomUUID());
  try {
    // Should the application end now, the next start clears away folders that have such a file.
    await writeFile(folder.workingDatabasePath, "");
    const { path } = await writeMarkdownDocument(document, folder.path, { isWithoutFiles: true });
    if ((await stat(path)).size > MOST_COPIED_BYTES) {
      throw new Error("The document is too large to be copied. Save it as a file instead.");
    }
    return await readFile(path, "utf8");
  } finally {
    await folder.remove();
    await folder.release();
  }
}
