import { createHash } from "node:crypto";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { filesToArchive } from "../../shared/source-archive-files.ts";
import { findEarlierSource } from "../../shared/source-files/earlier-source.ts";
import { originalPlaceOf } from "../../shared/source-files/place-of.ts";
import type { TransformationMetadata } from "../transformation-stage.ts";
import { filesOf } from "./files-of.ts";

const CHECKSUM = "keptChecksum";
const OTHERS = "hasOthers";
const UNREAD_PLACE = "isPlaceUnread";

const FIND_FILES = `SELECT DISTINCT ${filesOf("new_state")} AS files FROM new_state WHERE is_entry`;

const ALL_KEPT = "SELECT source_uid FROM kept_block";

// With what lies in them: a message can have come from a file that lacks others.
const KEPT_OF_FILES = `
  WITH RECURSIVE part (uid) AS (
    SELECT source_uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
    WHERE old.is_entry AND (${filesOf("old")} IS NULL OR EXISTS (
      SELECT 1 FROM json_each(${filesOf("old")}) AS file WHERE file.value IN (SELECT value FROM json_each(?))))
    UNION
    SELECT child.source_uid FROM part CROSS JOIN previous_state AS child ON child.container = uid
    WHERE NOT child.is_entry AND child.source_uid IN (SELECT source_uid FROM kept_block)
  )
  SELECT uid FROM part`;

/** By which entries tell the files that are read now. One of these may have no entry any more. */
export function listReadFiles(context: PipelineContext, vault: QueryConnection): readonly string[] {
  const { sourceArchive } = context.getStageMetadata<TransformationMetadata>("transformation") ?? {};
  const found = context.tempDb.all<{ files: string | null }>(FIND_FILES);
  const chosen = sourceArchive ? filesToArchive(sourceArchive).map(({ name }) => name) : [];
  const folders = context.input.source.type === "directory" ? listReadFolders(context, vault) : [];
  return [
    ...new Set([
      ...chosen,
      ...folders,
      ...found.flatMap(({ files }) => JSON.parse(files ?? "[]") as string[]),
    ]),
  ];
}

/** The source's own folder, and what came from elsewhere and lies in the chosen one, or holds it. */
function listReadFolders(context: PipelineContext, vault: QueryConnection): readonly string[] {
  const source = findEarlierSource(vault, context);
  if (!source) return [];
  const chosen = originalPlaceOf((context.input.source as { readonly path: string }).path, context);
  const isRead = (path: string) => path !== "" && (isInside(path, chosen) || isInside(chosen, path));
  const own = isRead(source.place) ? source.findFolderName() : undefined;
  const others = [...source.folders, ...source.files]
    .filter(({ path }) => isRead(path))
    .map(({ name }) => name);
  return own === undefined ? others : [own, ...others];
}

/**
 * Notes what the vault has kept though the files lack it, or have it in an earlier state: by its checksum, whoever looks for
 * copies of the source can tell which of them has all that another one had. To be called while `kept_block` lists that. Of
 * what came from other files, these say nothing.
 */
export function noteKept(context: PipelineContext, readFiles?: readonly string[]): void {
  const { tempDb } = context;
  const hash = createHash("sha256").update(keptChecksumOf(context) ?? "");
  const parameters = readFiles ? [JSON.stringify(readFiles)] : [];
  tempDb.run("CREATE TEMP TABLE lacked (uid TEXT PRIMARY KEY) WITHOUT ROWID");
  const { changes } = tempDb.run(`INSERT INTO lacked ${readFiles ? KEPT_OF_FILES : ALL_KEPT}`, ...parameters);
  for (let last = ""; ; ) {
    const page = tempDb.page<{ uid: string }>("SELECT uid FROM lacked WHERE uid > ? ORDER BY uid", last);
    if (page.length === 0) break;
    for (const { uid } of page) hash.update(`${uid}\n`);
    last = page.at(-1)!.uid;
  }
  tempDb.run("DROP TABLE lacked");
  if (changes > 0) context.setRef(CHECKSUM, hash.digest("hex"));
}

/** Nothing when the files have all that the vault holds of them. */
export const keptChecksumOf = ({ refs }: Pick<PipelineContext, "refs">): string | undefined =>
  refs[CHECKSUM] as string | undefined;

/** Notes that the source has entries which were never where it was read. Copies of that don't replace theirs. */
export function noteOthers(context: PipelineContext): void {
  context.setRef(OTHERS, true);
}

export const hasOthers = ({ refs }: Pick<PipelineContext, "refs">): boolean => refs[OTHERS] === true;

/** A place that is empty, or lacks a drive, tells nothing of what it lacks. */
export function noteUnreadPlace(context: PipelineContext): void {
  context.setRef(UNREAD_PLACE, true);
}

export const isPlaceUnread = ({ refs }: Pick<PipelineContext, "refs">): boolean =>
  refs[UNREAD_PLACE] === true;
