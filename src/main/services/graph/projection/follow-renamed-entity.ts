/*
 * Moves a stored entity to the identity that its block has under a new name. The key and the
 * source id are worked out once with the former name and once with the present one; then the alias
 * and the canonical key are rewritten in place, so that the entity keeps its row and id.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DEFAULT_IDENTITY_RULES } from "../identity/identity-rules.ts";
import { sourceIdOf } from "../identity/source-id-of.ts";
import type { LoadedBlock } from "./load-blocks.ts";
import { buildPrimaryInput } from "./primary-input.ts";

interface RenamedBlock {
  readonly block: LoadedBlock;
  readonly formerName: string;
  readonly datastoreGuid: string;
  readonly datasourceName: string;
}

/** The entity of a block that has another name in its source now stays the same, with all that others have related to it. */
export function followRenamedEntity(db: QueryConnection, renamed: RenamedBlock): void {
  const { block, formerName, ...origin } = renamed;
  const { entity } = block;
  if (!entity) return;
  const identify = (sourceUid: string) => {
    const input = buildPrimaryInput({ ...origin, sourceUid }, entity, 0);
    const match = DEFAULT_IDENTITY_RULES.map((rule) => rule.match(input)).find(Boolean);
    return { key: match?.canonicalKey, sourceId: sourceIdOf(input) };
  };
  const before = identify(formerName);
  const now = identify(block.sourceUid);
  // Properties that give a source id of their own are not touched by a rename.
  if (!before.key || !now.key || before.sourceId === now.sourceId) return;
  // The alias goes first: its subquery finds the entity by the former key, which the next
  // statement replaces.
  db.run(
    `UPDATE entity_alias SET alias_text = ? WHERE alias_kind = 'source_id' AND alias_text = ? AND entity_id = (
      SELECT id FROM canonical_entity WHERE entity_kind = ? AND canonical_key = ?)`,
    now.sourceId,
    before.sourceId,
    entity.type,
    before.key,
  );
  // Where the new key would break a uniqueness rule, IGNORE leaves the former key standing.
  db.run(
    "UPDATE OR IGNORE canonical_entity SET canonical_key = ? WHERE entity_kind = ? AND canonical_key = ?",
    now.key,
    entity.type,
    before.key,
  );
}
