import { UNREAD_POSITIONS } from "../blocks/unnoticed-facts.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

/**
 * Has blocks keep what the vault says of them if they only stand elsewhere in their file. Otherwise one deleted mail would
 * change all that come after it.
 */
export function keepKnownPositions({ tempDb, refs }: PipelineContext): void {
  const positions = UNREAD_POSITIONS.get(refs.datasourceName ?? "");
  if (!positions) return;
  const paths = positions.map((position) => `'$.${position}'`).join(", ");
  const restOf = (row: string) =>
    `iif(json_valid(${row}.metadata), json_remove(${row}.metadata, ${paths}), NULL)`;
  tempDb.run(`
    UPDATE new_state SET metadata = (
      SELECT metadata FROM previous_state AS old WHERE old.source_uid = new_state.source_uid)
    WHERE EXISTS (
      SELECT 1 FROM previous_state AS old WHERE old.source_uid = new_state.source_uid
        AND old.metadata <> new_state.metadata AND ${restOf("old")} = ${restOf("new_state")})`);
}
