import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { listArchivedFiles } from "../../orchestration/reprocess/list-archived-files.ts";
import { firstLine } from "../../shared/first-line.ts";
import { areFilesNamed, isReadFromCopy } from "../../shared/source-files/earlier-source.ts";
import { readableNameOf } from "../../shared/source-files/file-matches.ts";
import { type NotedFile, readNotedFiles } from "../../shared/source-files/noted-files.ts";
import { toSourceFile } from "../../shared/with-source-file.ts";
import { filesOf } from "./files-of.ts";
import { findReadFiles } from "./find-read-files.ts";
import { findUnnotedFiles } from "./find-unnoted-files.ts";
import { type EntryCount, type NamesInVault, nameChosenFiles, renameCopies } from "./name-chosen-files.ts";
import { takeOverBlocks, withAllBelow } from "./take-over-blocks.ts";

type TempDb = PipelineContext["tempDb"];

/** The JSON text of an entry's `sourceFile`. Those of older vaults have none. */
type FilesText = string | null;

// In older vaults, what lay in an entry that was read now, such as a calendar, would have come from the same file (`held_in`).
const CREATE_EARLIER_ENTRIES = `
  CREATE TEMP TABLE earlier_entry AS
  SELECT old.source_uid, new.id IS NULL AS is_absent, ${filesOf("new")} AS found_in,
    ${filesOf("old")} AS files, iif(new.id IS NULL, (
      SELECT ${filesOf("holder")} FROM new_state AS holder WHERE holder.source_uid = old.container AND holder.is_entry
    ), NULL) AS files_of_holder
  FROM previous_state AS old LEFT JOIN new_state AS new ON new.source_uid = old.source_uid WHERE old.is_entry`;

const CREATE_OTHER_FILES = "CREATE TEMP TABLE other_files (files TEXT UNIQUE, others TEXT NOT NULL)";
const ENTRIES_OF_OTHERS = "earlier_entry AS entry JOIN other_files AS other ON other.files IS entry.files";
const SELECT_KEPT = `SELECT source_uid FROM ${ENTRIES_OF_OTHERS} WHERE is_absent`;

const setFiles = (files: string) =>
  `UPDATE new_state SET metadata = json_set(iif(json_valid(metadata), metadata, '{}'), '$.sourceFile', json(${files}))`;

// The importer names the file of each entry, so only those that were taken over from the vault can lack it.
const IS_WITHOUT_FILE = `is_entry AND ${filesOf("new_state")} IS NULL`;
const NOTE_UNREAD = `
  ${setFiles("coalesce(files, ?)")}
  FROM earlier_entry AS entry WHERE entry.source_uid = new_state.source_uid AND ${IS_WITHOUT_FILE}`;

// The folder that the archive has made of them says nothing of where they came from.
const KEEP_FILES = `
  ${setFiles("files")}
  FROM (SELECT source_uid AS uid, ${filesOf("previous_state")} AS files FROM previous_state)
  WHERE uid = source_uid AND is_entry AND files IS NOT NULL`;

const RENAME_FILES = `
  ${setFiles(`names_in_vault(${filesOf("new_state")})`)} WHERE is_entry AND ${filesOf("new_state")} IS NOT NULL`;

const RENAME_FOUND = `
  UPDATE earlier_entry SET files = coalesce(files, names_in_vault(files_of_holder)), found_in = names_in_vault(found_in)
  WHERE found_in IS NOT NULL OR files_of_holder IS NOT NULL`;

const FIND_UNNOTED = `
  SELECT 1 FROM earlier_entry WHERE is_absent AND files IS NULL AND files_of_holder IS NULL LIMIT 1`;

// Several files may hold the same mail or contact. It is gone when it is in none of them any more.
const NOTE_OTHER_FILES = `
  ${setFiles("join_files(others, coalesce(found_in, '[]'))")}
  FROM ${ENTRIES_OF_OTHERS} 
  WHERE new_state.source_uid = entry.source_uid AND (is_absent OR entry.files IS NOT NULL)`;

/** Leaves alone what is gone only because the file that held it was not among those that were chosen this time. */
export async function keepOtherFiles(context: PipelineContext, dbClient: WorkerDbClient): Promise<void> {
  const chosen = findReadFiles(context);
  if (!chosen) return;
  const { tempDb } = context;
  if (areFilesNamed(context) && isReadFromCopy(context)) tempDb.run(KEEP_FILES);
  tempDb.run(CREATE_EARLIER_ENTRIES);
  const archived = await listFilesOfUnnoted(context, dbClient);
  const names = nameChosenFiles(context, countEntries(tempDb, archived));
  renameFiles(context, names);
  const others = findOtherFiles(
    countEntries(tempDb, archived),
    new Set(Array.from(chosen.names, (name) => names.get(name) ?? name)),
  );
  if (others.size > 0) {
    keepEntries(tempDb, others);
    const noted = readNotedFiles(dbClient.db, context.refs.datastoreId!);
    for (const name of nameKept(tempDb, noted, chosen.types)) context.noteMissingPart(name);
    tempDb.run("DROP TABLE other_files");
  }
  tempDb.run("DROP TABLE earlier_entry");
}

interface CountedEntries extends EntryCount {
  readonly files: FilesText;
}

/** Those that don't tell their file may be of any. */
function countEntries(tempDb: TempDb, filesOfUnnoted: readonly string[]): readonly CountedEntries[] {
  const counts = tempDb.all<{ files: FilesText; foundIn: FilesText; count: number }>(
    `SELECT files, found_in AS foundIn, count(*) AS count FROM earlier_entry
     WHERE files IS NOT NULL OR files_of_holder IS NULL GROUP BY files, found_in`,
  );
  return counts.map(({ files, foundIn, count }) => ({
    files,
    count,
    names: files === null ? filesOfUnnoted : readFiles(files),
    foundIn: foundIn === null ? [] : readFiles(foundIn),
  }));
}

function renameFiles(context: PipelineContext, names: NamesInVault): void {
  const { tempDb } = context;
  renameCopies(context, names);
  tempDb.defineFunction(
    "names_in_vault",
    (files) => files && toFilesText(readFiles(files).map((name) => names.get(name) ?? name)),
  );
  if ([...names].some(([chosen, known]) => chosen !== known)) tempDb.run(RENAME_FILES);
  tempDb.run(RENAME_FOUND);
}

/**
 * From which files the entries came that don't tell it. Those that the importer could not read are told it here, as the
 * next copy of the source may be of other files.
 */
async function listFilesOfUnnoted(
  { tempDb, refs, executionContext: { vaultPath } }: PipelineContext,
  dbClient: WorkerDbClient,
): Promise<readonly string[]> {
  const isUnread =
    tempDb.get("SELECT 1 FROM source_part WHERE state <> 'read' LIMIT 1") !== undefined &&
    tempDb.get(`SELECT 1 FROM new_state WHERE ${IS_WITHOUT_FILE} LIMIT 1`) !== undefined;
  if (!isUnread && !tempDb.get(FIND_UNNOTED)) {
    return [];
  }
  const datastore = { id: refs.datastoreId!, guid: refs.datastoreGuid!, vaultPath };
  const files = (await listArchivedFiles(dbClient.db, datastore)) ?? [];
  findUnnotedFiles(tempDb, files);
  if (isUnread) tempDb.run(NOTE_UNREAD, toFilesText(files));
  return files;
}

const readFiles = (files: string): readonly string[] => [JSON.parse(files) as string | string[]].flat();

const toFilesText = (files: readonly string[]): string => JSON.stringify(toSourceFile(files));

/**
 * Of what entries say of their files, those that were not chosen this time. An entry of none that is known can't go any
 * more.
 */
function findOtherFiles(
  entries: readonly CountedEntries[],
  chosen: ReadonlySet<string>,
): ReadonlyMap<FilesText, readonly string[]> {
  const others = entries.flatMap(({ files, names }) => {
    const unchosen = names.filter((name) => !chosen.has(name));
    return unchosen.length > 0 || names.length === 0 ? [[files, unchosen] as const] : [];
  });
  return new Map(others);
}

function keepEntries(tempDb: TempDb, otherFiles: ReadonlyMap<FilesText, readonly string[]>): void {
  tempDb.run(CREATE_OTHER_FILES);
  for (const [files, others] of otherFiles) {
    tempDb.run("INSERT INTO other_files VALUES (?, ?)", files, toFilesText(others));
  }
  takeOverBlocks(tempDb, withAllBelow(SELECT_KEPT));
  tempDb.defineFunction("join_files", (...files) => toFilesText(files.flatMap(readFiles)));
  tempDb.run(NOTE_OTHER_FILES);
}

/** "Recipes" for "Recipes.enex", and for the folder "Recipes/". Entries of no known file go by their own names. */
function nameKept(
  tempDb: TempDb,
  noted: readonly NotedFile[],
  endings: readonly string[],
): readonly string[] {
  const readableNames = new Map(noted.map((file) => [file.name, readableNameOf(file)]));
  const ending = new RegExp(`/$|\\.(?:${endings.join("|")})$`, "i");
  const files = tempDb.all<{ others: string }>(
    `SELECT DISTINCT others FROM ${ENTRIES_OF_OTHERS} WHERE is_absent AND others <> '[]'`,
  );
  const entries = tempDb.all<{ content: string }>(
    `SELECT content FROM ${ENTRIES_OF_OTHERS} CROSS JOIN previous_state USING (source_uid)
     WHERE is_absent AND others = '[]'`,
  );
  return [
    ...files
      .flatMap(({ others }) => readFiles(others))
      .map((name) => (readableNames.get(name) ?? name).replace(ending, "")),
    ...entries.map(({ content }) => firstLine(content)),
  ];
}
