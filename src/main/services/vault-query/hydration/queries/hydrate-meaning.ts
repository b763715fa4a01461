import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { toWholeBlock } from "../../../block-navigation/queries/query-block-content.ts";
import {
  fetchVisibleBlocks,
  type VisibleBlocksRequest,
} from "../../../reading-scope/fetch-visible-blocks.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

interface NamedRow {
  readonly id: number;
  readonly name: string;
}

interface MeaningHit extends ResearchHit {
  readonly tags: readonly NamedRow[];
  readonly projects: readonly NamedRow[];
  readonly structureType: string;
}

type Membership = NamedRow & { readonly block: number };

const TAGS = `
  SELECT block_id AS block, tag._id AS id, tag.name FROM tag_item_block JOIN tag ON tag._id = tag_id
  WHERE block_id IN (SELECT value FROM json_each(?))`;

/** A vault has one of them, depending on its age. */
const MEMBERSHIP_TABLES = ["project_member", "project_member_deprecated"];

export function hydrateMeaning(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<MeaningHit> {
  const found = fetchVisibleBlocks(db, request);
  const ids = found.map(({ block }) => block._id);
  const tags = groupByBlock(db.all<Membership>(TAGS, JSON.stringify(ids)));
  const projects = groupByBlock(findProjects(db, ids, findHiddenDatastores(db.raw, request.reader)));
  const hits = found.map((block) => ({
    ...toHydrationHit(toWholeBlock(block)),
    tags: tags.get(block.block._id) ?? [],
    projects: projects.get(block.block._id) ?? [],
    structureType: block.block.structure_type,
  }));
  return { hits };
}

/** A project is as visible as the datastore of its documents. */
function findProjects(
  db: QueryConnection,
  blockIds: readonly number[],
  hidden: ReadonlySet<number>,
): Membership[] {
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  const table = MEMBERSHIP_TABLES.find((known) => tables.some(({ name }) => name === known));
  if (!table) return [];
  return db.all<Membership>(
    `SELECT CAST(member_id AS INTEGER) AS block, project._id AS id, project.name
     FROM ${table} JOIN project ON project._id = project_id
     WHERE member_type = 'block' AND member_id IN (SELECT value FROM json_each(:members))
       AND project.datastore_id NOT IN (SELECT value FROM json_each(:hidden))`,
    { members: JSON.stringify(blockIds.map(String)), hidden: JSON.stringify([...hidden]) },
  );
}

function groupByBlock(memberships: readonly Membership[]): Map<number, NamedRow[]> {
  const groups = Map.groupBy(memberships, ({ block }) => block);
  return new Map([...groups].map(([block, rows]) => [block, rows.map(({ id, name }) => ({ id, name }))]));
}
