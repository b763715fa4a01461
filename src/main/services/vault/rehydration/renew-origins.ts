import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import { OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { DERIVED_FROM } from "../../augmentation/texts/derived-datasource.ts";
import { moveTexts } from "../../augmentation/texts/separate-closed-texts.ts";
import { CLOSED_TEXTS } from "../../augmentation/texts/write-augmentation-blocks.ts";
import type { RowCopier } from "./row-copier.ts";

interface KeptText {
  readonly id: number;
  /** The number that the block had from which it came. */
  readonly originId: number | null;
}

const SOURCES = "datastore JOIN datasource ON datasource._id = datastore.datasource";
const SELECT_TEXTS = `
  SELECT block._id AS id, ${DERIVED_FROM} AS originId FROM block
  WHERE datastore IN (SELECT datastore._id FROM ${SOURCES} WHERE datasource.name = ?) ORDER BY block._id`;
const SELECT_CLOSED = `
  SELECT datastore._id AS id FROM ${SOURCES} WHERE datasource.name <> ? AND NOT (${OPEN_TO_AI})`;
const RENEW = `
  UPDATE block SET metadata = json_set(metadata, '$.augmentation.source_block_id', CAST(? AS INTEGER)) WHERE _id = ?`;

/**
 * Kept texts name the block that each came from by its number, which is another one now. Those that came from sources
 * closed to the AI stay away from it, also where such a source could not be read.
 */
export function renewOrigins(copier: RowCopier): void {
  const { vault, old } = copier;
  const closed = new Set(vault.all<{ id: number }>(SELECT_CLOSED, DERIVED_DATASOURCE).map(({ id }) => id));
  const closedTexts = new Set<number>();
  for (const { id, originId } of vault.all<KeptText>(SELECT_TEXTS, DERIVED_DATASOURCE)) {
    if (originId === null) continue;
    const origin = old.findBlock(originId);
    vault.run(RENEW, origin ? copier.findNewNumber(origin) : null, id);
    // A summary may have been translated in its turn.
    if (closedTexts.has(originId) || (origin && closed.has(origin.datastore))) closedTexts.add(id);
  }
  if (closedTexts.size > 0)
    moveTexts(
      vault,
      Array.from(closedTexts, (id) => ({ id })),
      CLOSED_TEXTS,
    );
}
