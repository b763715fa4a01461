import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { filesOf } from "./files-of.ts";
import { findReadFiles } from "./find-read-files.ts";
import { takeMovedFiles } from "./moved-files.ts";
import { nameChosenFiles } from "./name-chosen-files.ts";

// Some importers have always told it.
const toldBy = (block: string) => `coalesce(${filesOf(block)},
  iif(json_valid(${block}.metadata), ${block}.metadata -> '$.processed_data.sourceFileName', NULL))`;

// In older vaults, appointments don't tell it. Those of a calendar came from one file, whatever that was called.
const OLD_FILES = `coalesce(
  ${toldBy("old")},
  (SELECT ${toldBy("holder")} FROM new_state AS holder WHERE holder.source_uid = old.container AND holder.is_entry),
  (SELECT json_quote(source_uid) FROM previous_state AS holder WHERE holder.source_uid = old.container AND holder.is_entry))`;

const GONE_ENTRIES = "gone_entry CROSS JOIN previous_state AS old USING (id)";
const HAS_GONE = `SELECT 1 FROM ${GONE_ENTRIES} WHERE old.is_entry LIMIT 1`;

// Two calendars may be called the same and begin on one day. Whether they are one is told by their events.
const holdsEvents = (block: string) =>
  `iif(json_valid(${block}.metadata), ${block}.metadata ->> '$.entity.properties.event_count', 0) > 0`;

const COUNT_ENTRIES = `
  SELECT ${OLD_FILES} AS files, count(*) AS count,
    iif(new.source_uid <> old.source_uid AND ${holdsEvents("old")} AND ${holdsEvents("new")},
      NULL, ${toldBy("new")}) AS foundIn
  FROM previous_state AS old LEFT JOIN pair ON old_id = old.id
  LEFT JOIN new_state AS new
    ON new.id = coalesce(new_id, (SELECT min(id) FROM new_state WHERE source_uid = old.source_uid))
  WHERE old.is_entry GROUP BY files, foundIn`;

const LEAVE = [
  `CREATE TEMP TABLE left_entry AS
   SELECT id, uid FROM ${GONE_ENTRIES} WHERE old.is_entry AND ${OLD_FILES} IN (SELECT value FROM json_each(?))`,
  "DELETE FROM pair WHERE old_id IN (SELECT id FROM left_entry)",
  "DELETE FROM gone_entry WHERE id IN (SELECT id FROM left_entry)",
  "DELETE FROM gone_block WHERE id IN (SELECT id FROM left_entry) OR entry IN (SELECT uid FROM left_entry)",
  "DROP TABLE left_entry",
];

interface EntriesOfFiles {
  readonly files: string | null;
  readonly foundIn: string | null;
  readonly count: number;
}

/**
 * What a file holds that was not chosen this time is still there. The same in one of the chosen files is another one, such
 * as an invitation that somebody has put into a second calendar. Answers whether there is anything of other files.
 */
export function leaveOtherFiles(context: PipelineContext): boolean {
  const { tempDb } = context;
  const chosen = findReadFiles(context);
  if (!chosen || !tempDb.get(HAS_GONE)) return false;
  const counts = tempDb
    .all<EntriesOfFiles>(COUNT_ENTRIES)
    .map(({ files, foundIn, count }) => ({
      files,
      count,
      names: readFiles(files),
      foundIn: readFiles(foundIn),
    }));
  const namesInVault = nameChosenFiles(context, counts);
  const chosenNames = new Set([
    ...Array.from(chosen.names, (name) => namesInVault.get(name) ?? name),
    ...takeMovedFiles(context, counts),
  ]);
  const others = counts.flatMap(({ files, names }) =>
    names.length === 0 || names.some((name) => chosenNames.has(name)) ? [] : [files],
  );
  if (others.length === 0) return false;
  const [find, ...remove] = LEAVE;
  tempDb.run(find!, JSON.stringify(others));
  for (const sql of remove) tempDb.run(sql);
  return true;
}

const readFiles = (files: string | null): readonly string[] =>
  files === null ? [] : [JSON.parse(files) as string | string[]].flat();
