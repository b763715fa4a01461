import type { TempDatabase } from "../../framework/temp-database.ts";
import { fileNameIn } from "../pairing/names.ts";

const factOf = (row: string, place: string) =>
  `iif(json_valid(${row}.metadata), ${row}.metadata ->> '${place}', NULL)`;

// Contacts name their file. Calendars and documents are called like theirs, some without its ending.
const FIND_FILES = `
  UPDATE earlier_entry SET files = find_archived_file(coalesce(
    ${factOf("own", "$.processed_data.sourceFileName")},
    ${factOf("own", "$.original.calendarName")},
    ${factOf("holder", "$.original.calendarName")},
    own.previous_uid, own.source_uid
  ))
  FROM previous_state AS own LEFT JOIN previous_state AS holder ON holder.source_uid = own.container
  WHERE own.source_uid = earlier_entry.source_uid AND files IS NULL`;

/** Finds out from which of the archived files the entries of an older vault came, where something else tells it. */
export function findUnnotedFiles(tempDb: TempDatabase, archived: readonly string[]): void {
  const names = archived.flatMap((name) =>
    [...new Set([name, name.replace(/\.[^.]*$/, "")])].map((told) => [fileNameIn(told), name] as const),
  );
  const files = Map.groupBy(names, ([told]) => told);
  tempDb.defineFunction("find_archived_file", (told) => {
    const [file, ...others] = files.get(fileNameIn(told!)) ?? [];
    return file && others.length === 0 ? JSON.stringify(file[1]) : null;
  });
  tempDb.run(FIND_FILES);
}
