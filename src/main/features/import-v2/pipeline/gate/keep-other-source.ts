import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../../shared/datasources/has-place.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { deriveSourcePlace } from "../../shared/derive-datastore-source-uri.ts";
import { areFilesNamed, findEarlierSource } from "../../shared/source-files/earlier-source.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";
import { nameKept } from "./tell-of-kept.ts";

const HAS_SHARED_ENTRY = `
  SELECT 1 FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
  WHERE old.is_entry AND new.is_entry AND new.id <= ? LIMIT 1`;

const SELECT_ABSENT = "SELECT source_uid FROM previous_state EXCEPT SELECT source_uid FROM new_state";
const SELECT_ENTRIES = `
  SELECT source_uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid) WHERE old.is_entry`;

/**
 * Somebody may choose another profile of the browser, or the notes of another person. If it lies elsewhere and has no entry
 * of the source, it is none of it: nothing goes, and the source keeps its place. To be called before anything is taken over
 * from the vault; what it answers, once renamed entries have been found again.
 */
export function watchForOtherSource(context: PipelineContext, vault: QueryConnection): () => void {
  const { tempDb } = context;
  const source = findEarlierSource(vault, context);
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === context.refs.datasourceName)?.importer;
  const isElsewhere =
    source !== undefined &&
    // The workspace of a project's assistant lies where it always does.
    context.refs.regionScope === undefined &&
    importer !== undefined &&
    hasPlace(importer) &&
    !source.isCopy &&
    !areFilesNamed(context) &&
    source.place !== "" &&
    source.place !== deriveSourcePlace(context.input);
  if (!isElsewhere) return () => {};
  const { id } = tempDb.get<{ id: number | null }>("SELECT max(id) AS id FROM new_state")!;
  return () => {
    if (tempDb.get(HAS_SHARED_ENTRY, id)) return;
    const count = takeOverBlocks(tempDb, SELECT_ABSENT, [], () => nameKept(context, SELECT_ENTRIES));
    if (count > 0) source.notePiece();
  };
}
