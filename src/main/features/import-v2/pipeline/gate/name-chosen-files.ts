/*
 * Matches the files chosen for an update with those that the vault has noted, and writes the
 * resulting names both into the archive descriptor and into the `sourceFile` of the entries in
 * `new_state`. nameChosenFiles works out the names and may rename entries; noteAllFiles then adds
 * files known from `previous_state` that were not read now. It compares names on both sides, so
 * the renaming has to come first. Both do their updates through SQL functions that they define on
 * the temporary database just before.
 */
import { EVERNOTE } from "../../../../../../shared/datasources/sources/evernote.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ArchivedSourceFile, SourceArchiveDescriptor } from "../../framework/source-archive.ts";
import { filesToArchive } from "../../shared/source-archive-files.ts";
import { checksumOfFile } from "../../shared/source-files/checksum-of-file.ts";
import { areFilesNamed } from "../../shared/source-files/earlier-source.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import { readNotedFiles } from "../../shared/source-files/noted-files.ts";
import { isReadFromCopy, originalPlaceOf } from "../../shared/source-files/place-of.ts";
import { recogniseFiles } from "../../shared/source-files/recognise-files.ts";
import { toSourceFile } from "../../shared/with-source-file.ts";
import type { TransformationMetadata } from "../transformation-stage.ts";
import { filesOf } from "./files-of.ts";

const TRANSFORMATION = "transformation";
const READ_AT_ONCE = 4;

/**
 * Callers append their own FROM and WHERE. Missing or invalid metadata becomes an empty object
 * first, and `json()` stores the names as JSON rather than as quoted text.
 */
const setFiles = (files: string) =>
  `UPDATE new_state SET metadata = json_set(iif(json_valid(new_state.metadata), new_state.metadata, '{}'), '$.sourceFile', json(${files}))`;
const RENAME_FILES = `
  ${setFiles(`name_in_archive(${filesOf("new_state")})`)} WHERE is_entry AND ${filesOf("new_state")} IS NOT NULL`;
// The folder that the archive has made of them says nothing of where they came from.
const KEEP_FILES = `
  ${setFiles("files")}
  FROM (SELECT source_uid AS uid, ${filesOf("previous_state")} AS files FROM previous_state)
  WHERE uid = source_uid AND is_entry AND files IS NOT NULL`;

/**
 * Names the chosen files as the archive will keep them: an earlier one keeps its name, and another gets a free one. Entries
 * tell by it where they came from. Only whoever looks for the newest copies of the source goes by these names.
 */
export async function nameChosenFiles(context: PipelineContext, vault: QueryConnection): Promise<void> {
  const { tempDb, refs } = context;
  const transformation = context.getStageMetadata<TransformationMetadata>(TRANSFORMATION);
  const archive = transformation?.sourceArchive;
  if (!archive || refs.eventType !== "update") return;
  // Entries that have no counterpart in `previous_state`, or whose counterpart names no file, keep
  // what they have. The descriptor stays as it was.
  if (isReadFromCopy(context)) {
    tempDb.run(KEEP_FILES);
    return;
  }
  if (areFilesNamed(context)) return;
  const files = await mapConcurrently(filesToArchive(archive), READ_AT_ONCE, async (file) => ({
    name: file.name,
    path: originalPlaceOf(file.sourcePath, context),
    checksum: await checksumOfFile(file, context),
  }));
  // A folder is recognised as a whole, by its name and place, so it has no checksum.
  const chosen =
    archive.type === "directory"
      ? [{ name: archive.dirName, path: originalPlaceOf(archive.sourcePath, context), checksum: undefined }]
      : files;
  const names = recogniseFiles(chosen, readNotedFiles(vault, refs.datastoreId!));
  const checksums = new Map(files.map(({ name, checksum }) => [name, checksum]));
  const rename = (file: ArchivedSourceFile): ArchivedSourceFile => ({
    ...file,
    name: names.get(file.name) ?? file.name,
    checksum: checksums.get(file.name),
  });
  // This comes before the check for changed names, since the descriptor needs the checksums even
  // when each file keeps its name.
  context.provide(TRANSFORMATION, { ...transformation, sourceArchive: withNames(archive, rename, names) });
  if ([...names].every(([name, archived]) => name === archived)) return;
  // With "a.mbox" mapped to "b.mbox", the names "a.mbox" and "c.mbox" become "b.mbox" and
  // "c.mbox": a name that isn't in the map stays.
  tempDb.defineFunction("name_in_archive", (text) => {
    return JSON.stringify(toSourceFile(readFiles(text!).map((name) => names.get(name) ?? name)));
  });
  tempDb.run(RENAME_FILES);
}

const FIND_READ = `SELECT DISTINCT ${filesOf("new_state")} AS files FROM new_state WHERE is_entry`;
/**
 * Comparing with NULL is never true in SQL, so entries that lack files on either side are left
 * out, and `all_files` gets two texts.
 */
const JOIN_FILES = `
  ${setFiles(`all_files(${filesOf("old")}, ${filesOf("new_state")})`)}
  FROM previous_state AS old
  WHERE old.source_uid = new_state.source_uid AND new_state.is_entry AND ${filesOf("old")} <> ${filesOf("new_state")}`;

/**
 * Several files may hold the same mail or contact. Those that were not read now still do, but for earlier exports of a
 * notebook: a note may have left that since.
 */
export function noteAllFiles(context: PipelineContext): void {
  const { tempDb, refs } = context;
  if (refs.eventType !== "update" || areFilesNamed(context) || isReadFromCopy(context)) return;
  const found = tempDb.all<{ files: string | null }>(FIND_READ).map(({ files }) => readFiles(files));
  const toFile = refs.datasourceName === EVERNOTE.id ? toLikelyName : (name: string) => name;
  const read = new Set(found.flat().map(toFile));
  if (read.size === 0) return;
  // If "b" and "c" were read, an entry known from "a" and "b" and now found in "c" ends up with
  // "a" and "c": "b" was read, so its earlier mention no longer counts.
  tempDb.defineFunction("all_files", (known, files) => {
    const others = readFiles(known!).filter((name) => !read.has(toFile(name)));
    return JSON.stringify(toSourceFile([...others, ...readFiles(files!)]));
  });
  tempDb.run(JOIN_FILES);
}

/**
 * The JSON holds one name or a list of them; both become a flat list, and null an empty one.
 */
const readFiles = (files: string | null): readonly string[] =>
  files === null ? [] : [JSON.parse(files) as string | string[]].flat();

/**
 * For a folder only `dirName` changes, without `rename`. Other kinds pass through untouched.
 */
function withNames(
  archive: SourceArchiveDescriptor,
  rename: (file: ArchivedSourceFile) => ArchivedSourceFile,
  names: ReadonlyMap<string, string>,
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
