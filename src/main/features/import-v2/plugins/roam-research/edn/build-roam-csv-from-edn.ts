import { readRoamDatoms } from "./read-roam-datoms.ts";
import { type RoamCsvRow, writeRoamTime } from "./roam-csv-table.ts";
import { applyRoamDatom, type RoamEdnEntity, startEntity } from "./roam-edn-entity.ts";

export interface RoamEdnConversionStats {
  readonly inputBytes: number;
  readonly elapsedMs: number;
  readonly datoms: number;
  readonly entities: number;
  readonly pages: number;
  readonly blocks: number;
  readonly refs: number;
  readonly graphNames: readonly string[];
}

export interface RoamTable {
  /** The pages, then the blocks. Rows are made when they are needed: all of them at once would fill the memory. */
  readonly rows: Iterable<Required<RoamCsvRow>>;
  /** How many rows stand below a page or block, by its uid. */
  readonly childCounts: ReadonlyMap<string, number>;
  readonly stats: RoamEdnConversionStats;
}

type Entities = ReadonlyMap<number, RoamEdnEntity>;
/** Who has a child, by the child's number. */
type Parents = ReadonlyMap<number, RoamEdnEntity>;
type Block = RoamEdnEntity & { readonly uid: string; readonly string: string; readonly order: number };

/** No outline is nearly as deep, but a damaged graph may go round in circles. */
const MAX_DEPTH = 1000;

/** Makes the table of a backup. */
export async function buildRoamCsvFromEdn(chunks: AsyncIterable<Uint8Array>): Promise<RoamTable> {
  const startedAt = performance.now();
  const entities = new Map<number, RoamEdnEntity>();
  let entity = startEntity(-1);
  const counts = await readRoamDatoms(chunks, (eid, attribute, value) => {
    if (eid !== entity.eid) {
      entity = entities.get(eid) ?? startEntity(eid);
      entities.set(eid, entity);
    }
    applyRoamDatom(entity, attribute, value);
  });
  const parents = findParents(entities);
  const pages = [...entities.values()].filter(({ title, uid }) => title !== undefined && uid);
  const blocks = collectRoamBlockRows(entities, parents);
  const graphNames = [...entities.values()].flatMap(({ graphName }) => graphName || []);
  const stats: RoamEdnConversionStats = {
    ...counts,
    ...{ entities: entities.size, pages: pages.length, blocks: blocks.length },
    refs: [...entities.values()].reduce((sum, { refs }) => sum + (refs?.length ?? 0), 0),
    graphNames: graphNames.sort(compareCodeUnits),
    elapsedMs: performance.now() - startedAt,
  };
  const rows = {
    *[Symbol.iterator]() {
      for (const page of pages) yield buildRoamCsvRow(page, entities, parents);
      for (const block of blocks) {
        const row = buildRoamCsvRow(block, entities, parents);
        row.parent = parents.get(block.eid)?.uid ?? "";
        row.string = block.string;
        row.order = String(block.order);
        yield row;
      }
    },
  };
  return { rows, childCounts: countChildren(blocks, parents), stats };
}

function findParents(entities: Entities): Parents {
  const parents = new Map<number, RoamEdnEntity>();
  for (const entity of entities.values()) {
    for (const child of entity.children ?? []) parents.set(child, entity);
  }
  return parents;
}

function collectRoamBlockRows(entities: Entities, parents: Parents): Block[] {
  const isBlock = (entity: RoamEdnEntity): entity is Block =>
    Boolean(entity.uid) && entity.string != null && entity.order !== undefined && parents.has(entity.eid);
  return [...entities.values()].filter(isBlock).sort((one, other) => compareCodeUnits(one.uid, other.uid));
}

function countChildren(blocks: readonly Block[], parents: Parents): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { eid } of blocks) {
    const uid = parents.get(eid)?.uid;
    if (uid) counts.set(uid, (counts.get(uid) ?? 0) + 1);
  }
  return counts;
}

/** What pages and blocks tell alike. */
function buildRoamCsvRow(entity: RoamEdnEntity, entities: Entities, parents: Parents) {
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
    page: findPage(entity, parents)?.title ?? "",
    refs: refs ? refs.flatMap((ref) => entities.get(ref)?.uid ?? []).join(" ") : "",
    ":block/heading": heading === undefined ? "" : String(heading),
    ":children/view-type": entity.viewType ?? "",
  };
}

function findPage({ eid }: RoamEdnEntity, parents: Parents): RoamEdnEntity | undefined {
  let ancestor = parents.get(eid);
  for (let depth = 1; ancestor && ancestor.title === undefined; depth += 1) {
    ancestor = depth < MAX_DEPTH ? parents.get(ancestor.eid) : undefined;
  }
  return ancestor;
}

const compareCodeUnits = (one: string, other: string): number => (one < other ? -1 : Number(one > other));
