/*
 * Turns the datoms of a backup into table rows in two stages. First the stream is folded into
 * entities, one at a time. Parents can be looked up only after it has ended, since an entity names
 * its children and not its parent. Pages and complete blocks are then picked and counted, and
 * `rows` builds its rows from these places, parents and counts, which therefore stay in memory as
 * long as `rows` is in use.
 */
import type { RowPlace } from "../analysis/roam-outline.ts";
import { readRoamDatoms } from "./read-roam-datoms.ts";
import { type RoamCsvRow, writeRoamTime } from "./roam-csv-table.ts";
import { NO_PARENT, RoamEdnEntities } from "./roam-edn-entities.ts";
import { applyRoamDatom, type RoamEdnEntity, startEntity } from "./roam-edn-entity.ts";

export interface RoamEdnConversionStats {
  readonly inputBytes: number;
  /**
   * Covers reading, linking and sorting. Rows are made later, while somebody iterates, and their
   * time is not in it.
   */
  readonly elapsedMs: number;
  readonly datoms: number;
  readonly entities: number;
  readonly pages: number;
  readonly blocks: number;
  readonly refs: number;
  readonly graphNames: readonly string[];
}

export interface RoamTableRow {
  readonly row: Required<RoamCsvRow>;
  /** As the backup has them: reading them from the row again would nearly double the work for a block. */
  readonly times: Pick<RoamEdnEntity, "createTime" | "editTime">;
  readonly place: RowPlace;
  /** How many rows stand below this one. */
  readonly childCount: number;
}

export interface RoamTable {
  /** The pages, then the blocks. Rows are made when they are needed: all of them at once would fill the memory. */
  readonly rows: Iterable<RoamTableRow>;
  readonly stats: RoamEdnConversionStats;
}

/** No outline is nearly as deep, but a damaged graph may go round in circles. */
const MAX_DEPTH = 1000;

/** Makes the table of a backup. */
export async function buildRoamCsvFromEdn(chunks: AsyncIterable<Uint8Array>): Promise<RoamTable> {
  const startedAt = performance.now();
  const entities = new RoamEdnEntities();
  let entity: RoamEdnEntity | undefined;
  let refCount = 0;
  const counts = await readRoamDatoms(chunks, (eid, attribute, value) => {
    // Only the entity at hand is filled; a change of id hands it to `keep`. An id that comes back
    // is fetched and filled further, so datoms of 1, 2 and 1 again give two entities and not
    // three.
    if (eid !== entity?.eid) {
      if (entity) entities.keep(entity);
      entity = entities.get(eid) ?? startEntity(eid);
    }
    // Counts references as the datoms have them, even those whose target is absent, so the sum may
    // exceed the uids in the `refs` cells.
    if (attribute === ":block/refs" && typeof value === "number") refCount += 1;
    applyRoamDatom(entity, attribute, value);
  });
  // The callback keeps an entity only when another begins, so the last one is still pending here.
  // Without this line it would be lost to `findParents` and to the rows.
  if (entity) entities.keep(entity);
  const parents = entities.findParents();
  const others = entities.listOthers();
  // An empty title still makes a page, an empty uid does not.
  const pages = others.filter(({ title, uid }) => title !== undefined && uid);
  const blocks = collectRoamBlockRows(entities, parents);
  const childCounts = new Uint32Array(entities.size);
  // Listed blocks have a parent, so the index is never `NO_PARENT`. Children without a row do not
  // count: of three children, one of them without a text, two are counted.
  for (const block of blocks) childCounts[parents[block]!]! += 1;
  const stats: RoamEdnConversionStats = {
    ...counts,
    entities: entities.size,
    pages: pages.length,
    blocks: blocks.length,
    refs: refCount,
    graphNames: others.flatMap(({ graphName }) => graphName || []).sort(compareCodeUnits),
    elapsedMs: performance.now() - startedAt,
  };
  const describeRow = (place: number, isBlock: boolean): RoamTableRow => {
    const times = entities.at(place);
    const row = buildRoamCsvRow(times, entities, findPageTitle(parents[place]!, entities, parents));
    const childCount = childCounts[place]!;
    if (!isBlock) return { row, times, place: { place, parentPlace: undefined }, childCount };
    const parent = parents[place]!;
    // A parent without a uid leaves the cell empty and, below, `parentPlace` undefined, so that
    // the row and its place agree.
    row.parent = entities.uidAt(parent) ?? "";
    // `collectRoamBlockRows` lets through only blocks that have a text and an order, so neither is
    // undefined here.
    row.string = times.string!;
    row.order = String(times.order);
    return { row, times, place: { place, parentPlace: row.parent ? parent : undefined }, childCount };
  };
  // Each iteration starts a new generator, so the rows can be gone through repeatedly and are made
  // afresh each time.
  const rows = {
    *[Symbol.iterator]() {
      for (const { eid } of pages) yield describeRow(entities.placeOf(eid)!, false);
      for (const block of blocks) yield describeRow(block, true);
    },
  };
  return { rows, stats };
}

/** Their places. */
function collectRoamBlockRows(entities: RoamEdnEntities, parents: Int32Array): number[] {
  const places: number[] = [];
  for (let place = 0; place < parents.length; place += 1) {
    if (parents[place] !== NO_PARENT && entities.isCompleteAt(place)) places.push(place);
  }
  // Sorted by uid and not by outline: a child may come before its parent, and siblings are put in
  // sequence by their `order` alone.
  const byUid = (one: number, other: number) =>
    compareCodeUnits(entities.uidAt(one)!, entities.uidAt(other)!);
  return places.sort(byUid);
}

/** What pages and blocks tell alike. */
function buildRoamCsvRow(entity: RoamEdnEntity, entities: RoamEdnEntities, pageTitle: string | undefined) {
  const { title, refs, createUser, editUser, heading } = entity;
  const creator = createUser === undefined ? undefined : entities.get(createUser);
  const editor = editUser === undefined ? undefined : entities.get(editUser);
  return {
    uid: entity.uid ?? "",
    title: title ?? "",
    parent: "",
    string: "",
    order: "",
    "create-time": writeRoamTime(entity.createTime),
    "create-user-uid": creator?.userUid ?? "",
    "create-user-name": creator?.userDisplayName ?? "",
    "edit-time": writeRoamTime(entity.editTime),
    "edit-user-uid": editor?.userUid ?? "",
    "edit-user-name": editor?.userDisplayName ?? "",
    open: title === undefined ? String(Number(entity.open ?? false)) : "",
    page: pageTitle ?? "",
    refs: refs ? refs.flatMap((ref) => findUid(ref, entities) ?? []).join(" ") : "",
    ":block/heading": heading === undefined ? "" : String(heading),
    ":children/view-type": entity.viewType ?? "",
  };
}

/**
 * Undefined both for an id that the backup does not hold and for an entity without a uid;
 * `buildRoamCsvRow` then drops the reference.
 */
function findUid(eid: number, entities: RoamEdnEntities): string | undefined {
  const place = entities.placeOf(eid);
  return place === undefined ? undefined : entities.uidAt(place);
}

/** Of the nearest page above a block; `start` is the place of its parent. */
function findPageTitle(start: number, entities: RoamEdnEntities, parents: Int32Array): string | undefined {
  let place = start;
  // With `NO_PARENT` as the start nothing is looked up and the cell stays empty. A ring of
  // untitled blocks ends after `MAX_DEPTH` steps, also without a title.
  for (let depth = 1; depth <= MAX_DEPTH && place !== NO_PARENT; depth += 1) {
    const title = entities.titleAt(place);
    if (title !== undefined) return title;
    place = parents[place]!;
  }
  return undefined;
}

const compareCodeUnits = (one: string, other: string): number => (one < other ? -1 : Number(one > other));
