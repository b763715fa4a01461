import { FILESYSTEM } from "../../../../../../shared/datasources/sources/filesystem.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { filesOf } from "../gate/files-of.ts";
import type { ImportedDatastore } from "../imported-datastore.ts";
import { findSameFiles, type SameFiles } from "./find-same-files.ts";
import { ADD_MARK } from "./repair-mark.ts";

type Files = string | readonly string[];
type State = "new_state" | "previous_state";

const ALL = "*";

const HAS_CHANGES = "SELECT 1 FROM diff_result WHERE diff_type <> 'unchanged' LIMIT 1";

const contentOf = (row: string) => `coalesce(
  ${row}.metadata ->> '$.entity.properties.hash',
  ${row}.metadata ->> '$.entity.properties.size_bytes' || ' ' || (${row}.metadata ->> '$.entity.properties.modified_at'))`;

const WITH_ABOVE_CHANGES = `
  WITH RECURSIVE above (name) AS (
    SELECT source_uid FROM diff_result WHERE diff_type <> 'unchanged'
    UNION SELECT coalesce(new.container, old.container) FROM above
    LEFT JOIN new_state AS new ON new.source_uid = name LEFT JOIN previous_state AS old ON old.source_uid = name
  )`;

// As long as a document can't be read, the vault keeps what an earlier state of its file said.
const HAS_OLDER_TEXT = `(old.metadata ->> '$.documentFailure' IS NOT NULL
  AND EXISTS (SELECT 1 FROM previous_state AS part WHERE part.container = old.source_uid))`;

// The files in an imported folder tell by themselves whether they are the same.
const NOTE_FILES_IN_PLACE = `
  INSERT OR IGNORE INTO same_file
  ${WITH_ABOVE_CHANGES}
  SELECT name, 1 FROM above
  CROSS JOIN new_state AS new ON new.source_uid = name CROSS JOIN previous_state AS old ON old.source_uid = name
  WHERE new.is_entry = 1 AND new.metadata ->> '$.entity.subtype' = 'filesystem'
    AND ${contentOf("new")} = ${contentOf("old")} AND NOT ${HAS_OLDER_TEXT}`;

const selectFilesOfChanges = (state: State) => `
  ${WITH_ABOVE_CHANGES}
  SELECT DISTINCT ${filesOf("entry")} AS files FROM above CROSS JOIN ${state} AS entry ON entry.source_uid = name
  WHERE entry.is_entry = 1 AND ${filesOf("entry")} IS NOT NULL`;

// What one file says no longer may still stand in another one.
const IS_IN = (state: State) => `is_of_same_files(${filesOf(state)}) IS NOT NULL`;
const NOTE_ENTRIES = `
  INSERT OR IGNORE INTO same_file
  SELECT new_state.source_uid, is_of_same_files(${filesOf("new_state")}) = 'renamed' FROM new_state
  LEFT JOIN previous_state ON previous_state.source_uid = new_state.source_uid
  WHERE new_state.is_entry = 1 AND ${IS_IN("new_state")}
    AND (previous_state.source_uid IS NULL OR ${IS_IN("previous_state")})
  UNION ALL
  SELECT source_uid, 0 FROM previous_state WHERE is_entry = 1 AND ${IS_IN("previous_state")}
    AND NOT EXISTS (SELECT 1 FROM new_state WHERE new_state.source_uid = previous_state.source_uid)`;

// An entry within another one may be of another file.
const isOfItsHolder = (row: string) => `(${row}.is_entry = 0 OR ${filesOf(row)} IS NULL)`;

// What is gone hangs on what is left, or on something else that is gone.
const FIND_REPAIRS = `
  CREATE TEMP TABLE repair AS
  WITH RECURSIVE part (name) AS (
    SELECT source_uid FROM same_file
    UNION SELECT new.source_uid FROM part CROSS JOIN new_state AS new ON new.container = part.name
    WHERE ${isOfItsHolder("new")}
  ), gone (name, place) AS (
    SELECT old.source_uid, old.container FROM diff_result AS diff
    CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
    WHERE diff.diff_type = 'deleted' AND ${isOfItsHolder("old")}
    UNION SELECT gone.name, old.container FROM gone
    CROSS JOIN diff_result AS diff ON diff.source_uid = gone.place AND diff.diff_type = 'deleted'
    CROSS JOIN previous_state AS old ON old.source_uid = gone.place
  )
  SELECT name FROM part UNION SELECT name FROM gone WHERE place IN (SELECT name FROM part)`;

// A file that was renamed or moved is told, though it says the same.
const IS_MOVED = `(
  instr(changes, '"property":"container"') > 0 OR instr(changes, '"property":"content"') > 0)`;
const MARK_REPAIRS = `
  UPDATE diff_result SET changes = ${ADD_MARK}
  WHERE diff_type <> 'unchanged' AND source_uid IN (SELECT name FROM repair)
    AND NOT (source_uid IN (SELECT source_uid FROM same_file WHERE is_in_place) AND ${IS_MOVED})`;

/**
 * An update tells only what has changed in its source. What differs although its file is still the same is what Kestrune has
 * learned to read: it is stored without being told. To be called before the chosen files are noted.
 */
export async function markRepairs(
  context: PipelineContext,
  vault: QueryConnection,
  { isOlderOwed }: Pick<ImportedDatastore, "isOlderOwed">,
): Promise<void> {
  const { tempDb, refs, input } = context;
  if (refs.eventType !== "update" || refs.isReparseMode) return;
  // Somebody may well choose the same file again to have what it lacks taken out, and wants to hear of that.
  if (input.takesOutMissing) return;
  if (!isOlderOwed && !tempDb.get(HAS_CHANGES)) return;
  // The event also tells what interrupted imports have changed. Since then, only copies know what the files were before.
  if (isOlderOwed) tempDb.run("DELETE FROM same_file");
  await noteSameFiles(context, vault, !isOlderOwed);
  markAgain(context);
}

async function noteSameFiles(
  context: PipelineContext,
  vault: QueryConnection,
  areNotesSound: boolean,
): Promise<void> {
  const { tempDb, cancellationToken, logger } = context;
  try {
    const { names, areAll } = await findSameFiles(context, vault, {
      listFilesOfChanges: () => listFilesOfChanges(tempDb),
      areNotesSound,
    });
    if (areAll) noteSameFile(tempDb, ALL);
    else if (names.size > 0) noteEntriesOf(names, tempDb);
  } catch (error) {
    cancellationToken.throwIfCancelled();
    logger.warn("What is new in the source can't be told from what is only read anew", {
      error: messageOf(error),
    });
  }
}

/** For an importer that knows its files: what lies in this block is from one that is the same. */
export function noteSameFile(tempDb: TempDatabase, uid: string): void {
  tempDb.run("INSERT OR IGNORE INTO same_file (source_uid) VALUES (?)", uid);
}

/** When the changes were found out anew. */
export function markAgain({ tempDb, refs }: Pick<PipelineContext, "tempDb" | "refs">): void {
  if (tempDb.get("SELECT 1 FROM same_file WHERE source_uid = ?", ALL)) {
    tempDb.run(`UPDATE diff_result SET changes = ${ADD_MARK} WHERE diff_type <> 'unchanged'`);
    return;
  }
  if (refs.datasourceName === FILESYSTEM.id || refs.regionScope) tempDb.run(NOTE_FILES_IN_PLACE);
  if (!tempDb.get("SELECT 1 FROM same_file LIMIT 1")) return;
  tempDb.run(FIND_REPAIRS);
  tempDb.run("CREATE INDEX temp.idx_repair_name ON repair (name)");
  tempDb.run(MARK_REPAIRS);
  tempDb.run("DROP TABLE temp.repair");
}

function listFilesOfChanges(tempDb: TempDatabase): ReadonlySet<string> {
  const states: readonly State[] = ["new_state", "previous_state"];
  const rows = states.flatMap((state) => tempDb.all<{ files: string }>(selectFilesOfChanges(state)));
  return new Set(rows.flatMap(({ files }) => JSON.parse(files) as Files));
}

/** An entry that several files hold is the same if all of them are. */
function noteEntriesOf(same: SameFiles["names"], tempDb: TempDatabase): void {
  tempDb.defineFunction("is_of_same_files", (text) => {
    const files = [JSON.parse(text!) as Files].flat().map((name) => same.get(name));
    if (files.includes(undefined)) return null;
    return files.some((file) => file?.mayBeRenamed) ? "renamed" : "same";
  });
  tempDb.run(NOTE_ENTRIES);
}
