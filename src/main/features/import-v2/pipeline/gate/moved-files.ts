import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { isReadFromCopy } from "../../shared/source-files/earlier-source.ts";
import { readNotedFiles } from "../../shared/source-files/noted-files.ts";
import type { EntryCount } from "./name-chosen-files.ts";

const VANISHED = "vanishedFiles";
const LOOKED_AT_AT_ONCE = 16;

const ADD_READ = "INSERT INTO source_part (name, kind, state) VALUES (?, 'file', 'read')";

/** Finds out which documents of a source no longer lie where somebody has chosen them. */
export async function findVanishedFiles(context: PipelineContext, vault: QueryConnection): Promise<void> {
  if (isReadFromCopy(context)) return;
  const noted = readNotedFiles(vault, context.refs.datastoreId!);
  const vanished = await mapConcurrently(noted, LOOKED_AT_AT_ONCE, async ({ name, path }) =>
    (await pathExists(path).catch(() => true)) ? [] : [name],
  );
  context.provide(VANISHED, new Set(vanished.flat()));
}

/** Of these, those that are in the chosen folder now: somebody has moved them there. From now on, they are part of it. */
export function takeMovedFiles(context: PipelineContext, counts: readonly EntryCount[]): readonly string[] {
  const vanished = context.getStageMetadata<ReadonlySet<string>>(VANISHED);
  if (!vanished) return [];
  const left = new Set(counts.flatMap(({ names, foundIn }) => (foundIn.length === 0 ? names : [])));
  const known = new Set(counts.flatMap(({ names }) => names));
  const moved = [...vanished].filter((name) => known.has(name) && !left.has(name));
  for (const name of moved) context.tempDb.run(ADD_READ, name);
  return moved;
}
