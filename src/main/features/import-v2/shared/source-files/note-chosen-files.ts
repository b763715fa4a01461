import { basename } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { findArchive } from "../../archives/find-archive.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import type { TransformationMetadata } from "../../pipeline/transformation-stage.ts";
import { DATASOURCE_ALIASES } from "../datasource-aliases.ts";
import { filesToArchive } from "../source-archive-files.ts";
import { streamingFileHash } from "../streaming-file-hash.ts";
import { areFilesNamed } from "./earlier-source.ts";
import { type NotedFile, noteFiles, readNotedFiles } from "./noted-files.ts";
import { isReadFromCopy, originalPlaceOf, placeOf } from "./place-of.ts";

type ChosenFile = Pick<ArchivedSourceFile, "name" | "checksum"> & Pick<NotedFile, "path">;

const LOOKED_AT_AT_ONCE = 16;
const CHECKED = "checkedFiles";

/** Takes the checksums of the chosen files. It can take minutes, so others should be free to write to the vault meanwhile. */
export async function checkChosenFiles(context: PipelineContext): Promise<void> {
  if (context.refs.isReparseMode || isReadFromCopy(context)) return;
  const checked: NotedFile[] = [];
  for (const { name, path, checksum } of listChosenFiles(context)) {
    context.cancellationToken.throwIfCancelled();
    try {
      checked.push({ name, path, checksum: checksum ?? (await streamingFileHash(path)).sha256 });
    } catch (error) {
      context.logger.warn("A chosen file could not be noted", { error: messageOf(error) });
    }
  }
  context.provide(CHECKED, checked);
}

/** Notes of which files somebody has made a source. The next update knows them again, and so does whoever looks for exports. */
export async function noteChosenFiles(context: PipelineContext, vault: QueryConnection): Promise<void> {
  const { datastoreId } = context.refs;
  const checked = context.getStageMetadata<readonly NotedFile[]>(CHECKED) ?? [];
  if (datastoreId === undefined || checked.length === 0) return;
  const known = new Map(readNotedFiles(vault, datastoreId).map((file) => [file.name, file]));
  const noted = await mapConcurrently(checked, LOOKED_AT_AT_ONCE, async (file) => {
    const earlier = known.get(file.name);
    // Of a file and its copy elsewhere, the first one counts as long as it is there.
    const isCopy = earlier?.checksum === file.checksum && (await pathExists(earlier.path).catch(() => true));
    return isCopy ? earlier : file;
  });
  noteFiles(vault, datastoreId, noted);
}

function listChosenFiles(context: PipelineContext): readonly ChosenFile[] {
  const { input, fsApi } = context;
  const { source, metadata } = input;
  const archive = context.getStageMetadata<TransformationMetadata>("transformation")?.sourceArchive;
  const read = (archive ? filesToArchive(archive) : []).map((file) => ({
    ...file,
    path: originalPlaceOf(file.sourcePath, context),
  }));
  if (metadata?.originalSourceUri !== undefined) {
    const packed = isInUse(input.datasourceName) ? [] : read;
    return [
      ...findChosenArchive(metadata.originalSourceUri),
      ...packed,
      ...listFoldersFromElsewhere(context),
    ];
  }
  // Documents in a chosen folder may count as chosen one by one.
  if (source.type === "directory" && areFilesNamed(context)) {
    return [...read, ...listFoldersFromElsewhere(context)];
  }
  if ((source.type !== "file" && source.type !== "files") || isInUse(input.datasourceName)) return [];
  const archived = new Map(read.map((file) => [file.path, file]));
  const files = source.type === "file" ? [source] : source.files;
  return files.map((file) => {
    const path = placeOf(file.path, fsApi);
    return { name: basename(path), ...archived.get(path), path };
  });
}

/** By it, the next update finds out what its entries are called. */
function listFoldersFromElsewhere(context: PipelineContext): readonly ChosenFile[] {
  const { input, refs } = context;
  if (input.source.type !== "directory" || typeof refs.nameOfFolder !== "string") return [];
  return [{ name: refs.nameOfFolder, path: originalPlaceOf(input.source.path, context), checksum: "" }];
}

/** What was unpacked is gone after the import. */
function findChosenArchive(path: string): readonly ChosenFile[] {
  const zipPath = findArchive(path)?.zipPath;
  return zipPath === undefined ? [] : [{ name: basename(zipPath), path: zipPath }];
}

/** A database that a program goes on writing is another one the next moment. */
function isInUse(datasourceName: string): boolean {
  const id = DATASOURCE_ALIASES.get(datasourceName);
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  return datasource?.importer.guide.mainFile?.isInUse === true;
}
