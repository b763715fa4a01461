import { basename, join } from "node:path";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ArchivedSourceFile, SourceArchiveDescriptor } from "../../framework/source-archive.ts";
import { filesToArchive } from "../../shared/source-archive-files.ts";
import { checksumOfFile } from "../../shared/source-files/checksum-of-file.ts";
import { areFilesNamed } from "../../shared/source-files/earlier-source.ts";
import { PLAIN_NAME } from "../../shared/source-files/file-matches.ts";
import { type NotedFile, readNotedFiles } from "../../shared/source-files/noted-files.ts";
import { placeOf } from "../../shared/source-files/place-of.ts";
import { type ChosenFile, recogniseFiles } from "../../shared/source-files/recognise-files.ts";
import type { TransformationMetadata } from "../transformation-stage.ts";
import { findReadFiles } from "./find-read-files.ts";
import { findVanishedFiles } from "./moved-files.ts";

/** So many entries of the vault came from these files, or from one of them. All are in those of `foundIn` now. */
export interface EntryCount {
  readonly names: readonly string[];
  readonly foundIn: readonly string[];
  readonly count: number;
}

/** By the names that the importer gave to the chosen files, those that they have in the vault. */
export type NamesInVault = ReadonlyMap<string, string>;

interface ChosenFiles {
  readonly files: readonly ChosenFile[];
  readonly noted: readonly NotedFile[];
  /** What the folder of the source is called. No file has become of it, even if one has most of its entries. */
  readonly folderName: string | undefined;
}

const CHOSEN = "chosenFiles";
const TRANSFORMATION = "transformation";
const READ_AT_ONCE = 4;

/** Reads what tells an earlier file, beside its entries. */
export async function describeChosenFiles(context: PipelineContext, vault: QueryConnection): Promise<void> {
  const archive = context.getStageMetadata<TransformationMetadata>(TRANSFORMATION)?.sourceArchive;
  const read = findReadFiles(context);
  if (!archive || !read) return;
  if (areFilesNamed(context)) return findVanishedFiles(context, vault);
  const { fsApi, refs } = context;
  const files = await mapConcurrently(filesToArchive(archive), READ_AT_ONCE, async (file) => ({
    name: file.name,
    path: placeOf(file.sourcePath, fsApi),
    checksum: await checksumOfFile(file, context),
  }));
  const datastoreId = refs.datastoreId!;
  const noted = readNotedFiles(vault, datastoreId);
  const chosen: ChosenFiles = {
    files: archive.type === "directory" ? listFilesIn(archive, read.names, context) : files,
    noted,
    folderName: findFolderName(vault, datastoreId, { noted, endings: read.types }),
  };
  context.provide(CHOSEN, chosen);
}

/** Those that the importer tells apart. A mailbox can be a folder, and is one file all the same. */
function listFilesIn(
  { dirName, sourcePath }: Extract<SourceArchiveDescriptor, { type: "directory" }>,
  readNames: ReadonlySet<string>,
  { fsApi }: PipelineContext,
): readonly ChosenFile[] {
  const folder = placeOf(sourcePath, fsApi);
  const names = [...readNames].filter((name) => name !== dirName);
  return names.length > 0
    ? names.map((name) => ({ name, path: join(folder, name) }))
    : [{ name: dirName, path: folder }];
}

function findFolderName(
  vault: QueryConnection,
  datastoreId: number,
  { noted, endings }: Pick<ChosenFiles, "noted"> & { readonly endings: readonly string[] },
): string | undefined {
  const sql = "SELECT source_uri AS place FROM datastore WHERE _id = ?";
  const place = vault.get<{ place: string | null }>(sql, datastoreId)?.place;
  if (!place) return undefined;
  const isFile =
    noted.some(({ path }) => path === place) ||
    endings.some((ending) => place.toLowerCase().endsWith(`.${ending}`));
  return isFile ? undefined : basename(place);
}

/** Empty where the importer has named them so. */
export function nameChosenFiles(context: PipelineContext, counts: readonly EntryCount[]): NamesInVault {
  const chosen = context.getStageMetadata<ChosenFiles>(CHOSEN);
  if (!chosen) return new Map();
  const earlier = new Map<string, { count: number; readonly found: Map<string, number> }>();
  for (const { names, foundIn, count } of counts) {
    for (const name of names) {
      if (name === chosen.folderName && !chosen.files.some((file) => file.name === name)) continue;
      const file = earlier.get(name) ?? { count: 0, found: new Map<string, number>() };
      earlier.set(name, file);
      file.count += count;
      for (const found of foundIn) {
        // What may be of several files speaks only for the one that is called so.
        if (names.length > 1 && !areNamesakes(name, found)) continue;
        file.found.set(found, (file.found.get(found) ?? 0) + count);
      }
    }
  }
  const entries = Array.from(earlier, ([name, file]) => ({ name, ...file }));
  return recogniseFiles(chosen.files, entries, chosen.noted);
}

/** The copies of the chosen files get their names in the vault, too: by these, they are found again. */
export function renameCopies(context: PipelineContext, names: NamesInVault): void {
  const transformation = context.getStageMetadata<TransformationMetadata>(TRANSFORMATION);
  const chosen = context.getStageMetadata<ChosenFiles>(CHOSEN);
  if (!transformation?.sourceArchive || !chosen) return;
  const checksums = new Map(chosen.files.map(({ name, checksum }) => [name, checksum]));
  const rename = (file: ArchivedSourceFile): ArchivedSourceFile => ({
    ...file,
    name: names.get(file.name) ?? file.name,
    checksum: checksums.get(file.name),
  });
  const sourceArchive = withNames(transformation.sourceArchive, rename, names);
  context.provide(TRANSFORMATION, { ...transformation, sourceArchive });
}

function withNames(
  archive: SourceArchiveDescriptor,
  rename: (file: ArchivedSourceFile) => ArchivedSourceFile,
  names: NamesInVault,
): SourceArchiveDescriptor {
  switch (archive.type) {
    case "file":
    case "archive":
      return { ...archive, file: rename(archive.file) };
    case "files":
      return { ...archive, files: archive.files.map(rename) };
    case "directory":
      return { ...archive, dirName: names.get(archive.dirName) ?? archive.dirName };
    default:
      return archive;
  }
}

function areNamesakes(one: string, other: string): boolean {
  const names = PLAIN_NAME({ name: one });
  return PLAIN_NAME({ name: other }).some((name) => names.includes(name));
}
