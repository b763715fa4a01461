import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { listArchivedFiles } from "../../orchestration/reprocess/list-archived-files.ts";
import { DATASOURCE_ALIASES } from "../../shared/datasource-aliases.ts";
import { firstLine } from "../../shared/first-line.ts";
import { namesToArchive } from "../../shared/source-archive-files.ts";
import { takeOverBlocks } from "../take-over-blocks.ts";
import type { TransformationMetadata } from "../transformation-stage.ts";
import { EarlierFiles, type EntryCounts } from "./earlier-files.ts";

type TempDb = PipelineContext["tempDb"];

/** The JSON text of an entry's `sourceFile`. Those of older vaults have none. */
type FilesText = string | null;

const filesOf = (row: string) => `iif(json_valid(${row}.metadata), ${row}.metadata -> '$.sourceFile', NULL)`;
const isFound = (uid: string) => `EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = ${uid})`;

// What lay in an entry that was read now, such as a calendar, would have come from the same file.
const CREATE_ABSENT_ENTRIES = `
  CREATE TEMP TABLE absent_entry AS
  SELECT old.source_uid, old.content, COALESCE(
    (SELECT ${filesOf("holder")} FROM new_state AS holder WHERE holder.source_uid = old.container AND holder.is_entry),
    ${filesOf("old")}
  ) AS files
  FROM previous_state AS old WHERE old.is_entry AND NOT ${isFound("old.source_uid")}`;

const COUNT_ENTRIES = `
  SELECT ${filesOf("old")} AS files, COUNT(*) AS total, SUM(${isFound("old.source_uid")}) AS found
  FROM previous_state AS old WHERE old.is_entry GROUP BY files`;

const IS_OF_FILES = "COALESCE(files, '') IN (SELECT COALESCE(value, '') FROM json_each(?))";

// The importer names the file of each entry, so only those that were taken over from the vault can lack it.
const IS_WITHOUT_FILE = `is_entry AND ${filesOf("new_state")} IS NULL`;
const NOTE_FILE = `
  UPDATE new_state SET metadata = json_set(iif(json_valid(metadata), metadata, '{}'), '$.sourceFile', json(?))
  WHERE ${IS_WITHOUT_FILE}`;

/** Leaves alone what is gone only because the file that held it was not among those that were chosen this time. */
export async function keepBlocksOfOtherFiles(
  context: PipelineContext,
  dbClient: WorkerDbClient,
): Promise<void> {
  const importer = findImporter(context);
  const archive = context.getStageMetadata<TransformationMetadata>("transformation")?.sourceArchive;
  if (!importer?.isInParts || !archive || context.refs.eventType !== "update") return;
  const { tempDb } = context;
  tempDb.run(CREATE_ABSENT_ENTRIES);
  const archived = await listFilesOfUnnoted(context, dbClient);
  const unchosen = findUnchosen(tempDb, new Set(namesToArchive(archive)), archived);
  if (unchosen.size > 0) {
    takeOverBlocks(
      tempDb,
      `SELECT source_uid FROM absent_entry WHERE ${IS_OF_FILES}`,
      JSON.stringify([...unchosen.keys()]),
    );
    const ofUnnoted = unchosen.get(null);
    if (ofUnnoted) noteFiles(tempDb, ofUnnoted);
    for (const name of nameParts(tempDb, unchosen, importer.supportedTypes)) context.noteMissingPart(name);
  }
  tempDb.run("DROP TABLE absent_entry");
}

function findImporter({ input }: PipelineContext) {
  const id = DATASOURCE_ALIASES.get(input.datasourceName);
  return IMPORTABLE_DATASOURCES.find((datasource) => datasource.id === id)?.importer;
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
    tempDb.get("SELECT 1 FROM unread LIMIT 1") !== undefined &&
    tempDb.get(`SELECT 1 FROM new_state WHERE ${IS_WITHOUT_FILE} LIMIT 1`) !== undefined;
  if (!isUnread && !tempDb.get("SELECT 1 FROM absent_entry WHERE files IS NULL LIMIT 1")) return [];
  const datastore = { id: refs.datastoreId!, guid: refs.datastoreGuid!, vaultPath };
  const files = (await listArchivedFiles(dbClient.db, datastore)) ?? [];
  if (isUnread) noteFiles(tempDb, files);
  return files;
}

/** An entry that belongs to no known file can't go any more. */
function noteFiles(tempDb: TempDb, files: readonly string[]): void {
  tempDb.run(NOTE_FILE, JSON.stringify(files.length === 1 ? files[0] : files));
}

/** Of what is gone, the entries that stay: by what they say of their file, with those files that were not chosen. */
function findUnchosen(
  tempDb: TempDb,
  chosen: ReadonlySet<string>,
  filesOfUnnoted: readonly string[],
): ReadonlyMap<FilesText, readonly string[]> {
  const read = (files: FilesText): readonly string[] =>
    files === null ? filesOfUnnoted : [JSON.parse(files) as string | string[]].flat();
  const gone = tempDb.all<{ files: FilesText }>("SELECT DISTINCT files FROM absent_entry");
  const isChosenByName = (files: readonly string[]) =>
    files.length > 0 && files.every((name) => chosen.has(name));
  if (gone.every(({ files }) => isChosenByName(read(files)))) return new Map();
  const earlier = new EarlierFiles(chosen, countEntries(tempDb, read));
  const kept = gone.flatMap(({ files }) => {
    const names = read(files);
    const unchosen = names.filter((name) => !earlier.isChosen(name));
    return unchosen.length > 0 || names.length === 0 ? [[files, unchosen] as const] : [];
  });
  return new Map(kept);
}

function countEntries(
  tempDb: TempDb,
  read: (files: FilesText) => readonly string[],
): ReadonlyMap<string, EntryCounts> {
  const counts = new Map<string, EntryCounts>();
  for (const row of tempDb.all<EntryCounts & { files: FilesText }>(COUNT_ENTRIES)) {
    const names = read(row.files);
    for (const name of names) {
      const { total, found } = counts.get(name) ?? { total: 0, found: 0 };
      counts.set(name, {
        total: total + row.total,
        found: found + (names.length === 1 ? row.found : 0),
      });
    }
  }
  return counts;
}

/** "Recipes" for "Recipes.enex". Entries of no known file go by their own names. */
function nameParts(
  tempDb: TempDb,
  unchosen: ReadonlyMap<FilesText, readonly string[]>,
  endings: readonly string[],
): readonly string[] {
  const ending = new RegExp(`\\.(?:${endings.join("|")})$`, "i");
  const ofUnknownFiles = [...unchosen].flatMap(([files, names]) => (names.length === 0 ? [files] : []));
  const entries = tempDb.all<{ content: string }>(
    `SELECT content FROM absent_entry WHERE ${IS_OF_FILES}`,
    JSON.stringify(ofUnknownFiles),
  );
  return [
    ...[...unchosen.values()].flat().map((name) => name.replace(ending, "")),
    ...entries.map(({ content }) => firstLine(content)),
  ];
}
