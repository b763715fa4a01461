import { parseRecord, recordOf } from "../../../../../../shared/values.ts";
import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { toWholeBlock } from "../../../block-navigation/queries/query-block-content.ts";
import { buildScopeWhereClause } from "../../../projects/scope/resolve-scope.ts";
import {
  fetchVisibleBlocks,
  type VisibleBlocksRequest,
} from "../../../reading-scope/fetch-visible-blocks.ts";
import { findHiddenBlocks } from "../../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

interface Project {
  readonly id: number;
  readonly name: string;
}

interface Tag {
  /** None for one that came with an import. */
  readonly id?: number;
  readonly name: string;
}

interface MeaningHit extends ResearchHit {
  readonly tags: readonly Tag[];
  readonly projects: readonly Project[];
  readonly structureType: string;
}

type OfBlock<Thing> = Thing & { readonly block: number };

const ENTRIES = `
  SELECT block, entry FROM block_entry WHERE block IN (SELECT value FROM json_each(?)) AND entry <> block`;

const TAGS = `
  SELECT block_id AS block, tag._id AS id, tag.name FROM tag_item_block JOIN tag ON tag._id = tag_id
  WHERE block_id IN (SELECT value FROM json_each(?))`;

const IMPORTED_TAGS = `
  SELECT _id AS block, metadata FROM block
  WHERE _id IN (SELECT value FROM json_each(?)) AND instr(metadata, '"tags"')`;

/** A project is as visible as the datastore of its documents. */
const VISIBLE_PROJECTS = `
  SELECT _id AS id, name FROM project WHERE datastore_id NOT IN (SELECT value FROM json_each(?)) ORDER BY _id`;

/** A vault has one of them, depending on its age. */
const MEMBERSHIP_TABLES = ["project_member", "project_member_deprecated"];

/** What is true of an entry is true of all that belongs to it. */
export function hydrateMeaning(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<MeaningHit> {
  const found = fetchVisibleBlocks(db, request);
  const entries = findVisibleEntries(
    db,
    request,
    found.map(({ block }) => block._id),
  );
  const ids = [...new Set([...found.map(({ block }) => block._id), ...entries.values()])];
  const tags = Map.groupBy([...findTags(db, ids), ...findImportedTags(db, ids)], ({ block }) => block);
  const projects = Map.groupBy(findProjects(db, ids, request), ({ block }) => block);
  const hits = found.map((stored) => {
    const { _id: id, structure_type: structureType } = stored.block;
    const own = [id, entries.get(id) ?? id];
    return {
      ...toHydrationHit(toWholeBlock(stored)),
      tags: listOnce(own.flatMap((block) => tags.get(block) ?? [])),
      projects: listOnce(own.flatMap((block) => projects.get(block) ?? [])),
      structureType,
    };
  });
  return { hits };
}

/** By the blocks that belong to them. */
function findVisibleEntries(
  db: QueryConnection,
  { reader }: VisibleBlocksRequest,
  blockIds: readonly number[],
): Map<number, number> {
  const rows = db.all<{ block: number; entry: number }>(ENTRIES, JSON.stringify(blockIds));
  const entries = rows.map(({ entry }) => entry);
  const hidden = findHiddenBlocks(db.raw, reader, entries);
  return new Map(rows.filter(({ entry }) => !hidden.has(entry)).map(({ block, entry }) => [block, entry]));
}

const findTags = (db: QueryConnection, blockIds: readonly number[]): OfBlock<Tag>[] =>
  db.all<OfBlock<Tag>>(TAGS, JSON.stringify(blockIds));

function findImportedTags(db: QueryConnection, blockIds: readonly number[]): OfBlock<Tag>[] {
  const rows = db.all<{ block: number; metadata: string }>(IMPORTED_TAGS, JSON.stringify(blockIds));
  return rows.flatMap(({ block, metadata }) => {
    const { properties } = recordOf(parseRecord(metadata)?.entity);
    return listTagNames(recordOf(properties).tags).map((name) => ({ block, name }));
  });
}

/** Notes may have them in one line: "paint, done". */
function listTagNames(tags: unknown): string[] {
  const names = typeof tags === "string" ? tags.split(",") : [tags].flat();
  return names
    .filter((name) => typeof name === "string" || typeof name === "number")
    .map((name) => String(name).trim())
    .filter(Boolean);
}

/** Those whose scope covers the blocks, and in older vaults those to which somebody has added them. */
function findProjects(
  db: QueryConnection,
  blockIds: readonly number[],
  { reader }: VisibleBlocksRequest,
): OfBlock<Project>[] {
  const ids = JSON.stringify(blockIds);
  const hidden = JSON.stringify([...findHiddenDatastores(db.raw, reader)]);
  const members = findMembers(db, blockIds);
  return db.all<Project>(VISIBLE_PROJECTS, hidden).flatMap((project) => {
    const { clause, params } = buildScopeWhereClause(db, project.id);
    const isCovered = `block._id IN (SELECT value FROM json_each(?)) AND ${clause}`;
    const covered = db.all<{ id: number }>(`SELECT _id AS id FROM block WHERE ${isCovered}`, ids, ...params);
    const blocks = [...covered.map(({ id }) => id), ...(members.get(project.id) ?? [])];
    return blocks.map((block) => ({ ...project, block }));
  });
}

/** The blocks that somebody has added to each project. */
function findMembers(db: QueryConnection, blockIds: readonly number[]): Map<number, number[]> {
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
  const table = MEMBERSHIP_TABLES.find((known) => tables.some(({ name }) => name === known));
  if (!table) return new Map();
  const members = db.all<{ project: number; block: number }>(
    `SELECT project_id AS project, CAST(member_id AS INTEGER) AS block FROM ${table}
     WHERE member_type = 'block' AND member_id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(blockIds.map(String)),
  );
  const byProject = Map.groupBy(members, ({ project }) => project);
  return new Map([...byProject].map(([project, rows]) => [project, rows.map(({ block }) => block)]));
}

/** An imported tag may have the name of one that somebody has given. */
function listOnce<Named extends { readonly id?: number; readonly name: string }>(
  things: readonly OfBlock<Named>[],
): Omit<OfBlock<Named>, "block">[] {
  const once = things.filter(
    ({ id, name }, index) =>
      things.findIndex((other) => (id === undefined ? other.name === name : other.id === id)) === index,
  );
  return once.map(({ block: _block, ...thing }) => thing);
}
