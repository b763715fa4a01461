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

export interface RoamTableRow {
  readonly row: Required<RoamCsvRow>;
  /** As the backup has them: reading them from the row again would nearly double the work for a block. */
  readonly times: Pick<RoamEdnEntity, "createTime" | "editTime">;
  /** How many rows stand below this one. */
  readonly childCount: number;
}

export interface RoamTable {
  /** The pages, then the blocks. Rows are made when they are needed: all of them at once would fill the memory. */
  readonly rows: Iterable<RoamTableRow>;
  readonly stats: RoamEdnConversionStats;
}

type Entities = ReadonlyMap<number, RoamEdnEntity>;
type Block = RoamEdnEntity &
  Readonly<Record<"uid" | "string", string> & Record<"order", number> & Record<"parent", RoamEdnEntity>>;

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
  linkParents(entities);
  const pages = [...entities.values()].filter(({ title, uid }) => title !== undefined && uid);
  const blocks = collectRoamBlockRows(entities);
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
      for (const page of pages) {
        yield { row: buildRoamCsvRow(page, entities), times: page, childCount: page.rowCount };
      }
      for (const block of blocks) {
        const row = buildRoamCsvRow(block, entities);
        row.parent = block.parent.uid ?? "";
        row.string = block.string;
        row.order = String(block.order);
        yield { row, times: block, childCount: block.rowCount };
      }
    },
  };
  return { rows, stats };
}

/** The lists of children are no longer needed then. */
function linkParents(entities: Entities): void {
  for (const entity of entities.values()) {
    for (const eid of entity.children ?? []) {
      const child = entities.get(eid);
      if (child) child.parent = entity;
    }
    entity.children = undefined;
  }
}

function collectRoamBlockRows(entities: Entities): Block[] {
  const isBlock = (entity: RoamEdnEntity): entity is Block =>
    Boolean(entity.uid && entity.parent) && entity.string != null && entity.order !== undefined;
  const blocks = [...entities.values()].filter(isBlock);
  for (const { parent } of blocks) parent.rowCount += 1;
  return blocks.sort((one, other) => compareCodeUnits(one.uid, other.uid));
}

/** What pages and blocks tell alike. */
function buildRoamCsvRow(entity: RoamEdnEntity, entities: Entities) {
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
    page: findPage(entity)?.title ?? "",
    refs: refs ? refs.flatMap((ref) => entities.get(ref)?.uid ?? []).join(" ") : "",
    ":block/heading": heading === undefined ? "" : String(heading),
    ":children/view-type": entity.viewType ?? "",
  };
}

function findPage({ parent }: RoamEdnEntity): RoamEdnEntity | undefined {
  let ancestor = parent;
  for (let depth = 1; ancestor && ancestor.title === undefined; depth += 1) {
    ancestor = depth < MAX_DEPTH ? ancestor.parent : undefined;
  }
  return ancestor;
}

const compareCodeUnits = (one: string, other: string): number => (one < other ? -1 : Number(one > other));
