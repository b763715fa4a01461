import type { ImportableDatasource } from "../../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { firstLine } from "../../shared/first-line.ts";
import { readableNameOf } from "../../shared/source-files/file-matches.ts";
import { filesOf } from "./files-of.ts";

export const UNREAD_KEPT = "UNREAD_KEPT";

/** Of blocks that are there in the source, but could not be read. */
export function tellOfUnread(context: PipelineContext, count: number): void {
  if (count === 0) return;
  const blocks = count === 1 ? "1 block was" : `${count} blocks were`;
  context.pushWarning({
    stage: "diff",
    code: UNREAD_KEPT,
    message: `${blocks} kept as before, since the source could not be read there`,
    details: { count },
  });
}

const FIND_FILES = `SELECT DISTINCT ${filesOf("new_state")} AS files FROM new_state WHERE is_entry`;

// A text has no name: that is the one of its entry.
const TITLE = `iif(old.is_entry OR old.is_boundary OR old.container IS NULL, old.content,
  (SELECT content FROM previous_state AS entry WHERE entry.source_uid = old.container))`;

// What lies in something else that is kept goes without saying. But a folder of which a piece was read is kept for that.
const FIND_KEPT = `
  WITH RECURSIVE holder (uid) AS (
    SELECT container FROM new_state
    WHERE container IN (SELECT source_uid FROM kept_block) AND source_uid NOT IN (SELECT source_uid FROM kept_block)
    UNION
    SELECT old.container FROM holder CROSS JOIN previous_state AS old ON old.source_uid = uid
    WHERE old.container IN (SELECT source_uid FROM kept_block)
  )
  SELECT DISTINCT ${filesOf("old")} AS files, iif(${filesOf("old")} IN (SELECT value FROM json_each(:found))
    OR ${filesOf("old")} IS NULL, ${TITLE}, NULL) AS title
  FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
  WHERE source_uid NOT IN (SELECT uid FROM holder) AND (old.container IS NULL
    OR old.container NOT IN (SELECT source_uid FROM kept_block) OR old.container IN (SELECT uid FROM holder))`;

/**
 * What it answers names what the update doesn't hold, while `kept_block` lists that: a file of which nothing was read by its
 * own name, and all else entry by entry. So is what a file holds that is called like one that was read.
 */
export function prepareNames(context: PipelineContext): () => void {
  const { tempDb, refs } = context;
  const read = tempDb.all<{ files: string | null }>(FIND_FILES).map(({ files }) => files);
  const types = IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer.supportedTypes;
  const namesOf = (files: string | null): readonly string[] =>
    files === null ? [] : [JSON.parse(files)].flat().map((name) => toReadableName(name, types));
  const findKept = (found: readonly (string | null)[]) =>
    tempDb.all<{ files: string | null; title: string | null }>(FIND_KEPT, { found: JSON.stringify(found) });
  return () => {
    if (refs.eventType !== "update") return;
    const readNames = new Set(read.flatMap(namesOf));
    let kept = findKept(read);
    const namesakes = kept
      .filter(({ files, title }) => title === null && namesOf(files).some((name) => readNames.has(name)))
      .map(({ files }) => files);
    if (namesakes.length > 0) kept = findKept([...read, ...namesakes]);
    for (const { files, title } of kept) {
      for (const name of title === null ? namesOf(files) : [firstLine(title)]) context.noteMissingPart(name);
    }
  };
}

/** "Recipes" for "Recipes.enex", and for the folder "Recipes/". */
const toReadableName = (
  name: string,
  endings: ImportableDatasource["importer"]["supportedTypes"] = [],
): string => readableNameOf(name).replace(new RegExp(`/$|\\.(?:${endings.join("|")})$`, "i"), "");
