import { basename } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { findArchive } from "../../archives/find-archive.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import type { TransformationMetadata } from "../../pipeline/transformation-stage.ts";
import { DATASOURCE_ALIASES } from "../datasource-aliases.ts";
import { filesToArchive } from "../source-archive-files.ts";
import { streamingFileHash } from "../streaming-file-hash.ts";
import { isReadFromCopy } from "./earlier-source.ts";
import { type NotedFile, noteFiles, readNotedFiles } from "./noted-files.ts";
import { placeOf } from "./place-of.ts";

type ChosenFile = Pick<ArchivedSourceFile, "name" | "checksum"> & Pick<NotedFile, "path">;

/** Notes of which files somebody has made a source. The next update knows them again, and so does whoever looks for exports. */
export async function noteChosenFiles(context: PipelineContext, vault: QueryConnection): Promise<void> {
  const { datastoreId, isReparseMode } = context.refs;
  if (datastoreId === undefined || isReparseMode || isReadFromCopy(context)) return;
  const known = new Map(readNotedFiles(vault, datastoreId).map((file) => [file.name, file]));
  const noted: NotedFile[] = [];
  for (const { name, path, checksum: knownChecksum } of listChosenFiles(context)) {
    try {
      const checksum = knownChecksum ?? (await streamingFileHash(path)).sha256;
      const earlier = known.get(name);
      // Of a file and its copy elsewhere, the first one counts as long as it is there.
      const isCopy = earlier?.checksum === checksum && (await pathExists(earlier.path));
      noted.push({ name, path: isCopy ? earlier.path : path, checksum });
    } catch (error) {
      context.logger.warn("A chosen file could not be noted", { error: messageOf(error) });
    }
  }
  noteFiles(vault, datastoreId, noted);
}

function listChosenFiles(context: PipelineContext): readonly ChosenFile[] {
  const { input, fsApi } = context;
  const { source, metadata } = input;
  if (metadata?.originalSourceUri !== undefined) return findChosenArchive(metadata.originalSourceUri);
  if ((source.type !== "file" && source.type !== "files") || isInUse(input.datasourceName)) return [];
  const archive = context.getStageMetadata<TransformationMetadata>("transformation")?.sourceArchive;
  const archived = new Map(
    (archive ? filesToArchive(archive) : []).map((file) => [placeOf(file.sourcePath, fsApi), file]),
  );
  const files = source.type === "file" ? [source] : source.files;
  return files.map((file) => {
    const path = placeOf(file.path, fsApi);
    return { name: basename(path), ...archived.get(path), path };
  });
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
