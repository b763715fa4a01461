import { readRoamDatoms } from "./read-roam-datoms.ts";
import { writeRoamTime } from "./roam-csv-table.ts";
import { applyRoamDatom, type RoamEdnEntity } from "./roam-edn-entity.ts";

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

type Entities = ReadonlyMap<number, RoamEdnEntity>;
/** Who has a child, by the child's number. */
type Parents = ReadonlyMap<number, RoamEdnEntity>;
type Block = RoamEdnEntity & { readonly uid: string; readonly string: string; readonly order: number };

/** Makes the table of a backup. Its rows, whose cells are in the order of the header, are made one by one. */
export async function buildRoamCsvFromEdn(chunks: AsyncIterable<Uint8Array>) {
  const startedAt = performance.now();
  const entities = new Map<number, RoamEdnEntity>();
  const counts = await readRoamDatoms(chunks, (eid, attribute, value) => {
    const entity = entities.get(eid) ?? { eid };
    entities.set(eid, entity);
    applyRoamDatom(entity, attribute, value);
  });
  const parents = findParents(entities);
  const pages = [...entities.values()].filter(({ title, uid }) => title !== undefined && uid);
  const blocks = collectRoamBlockRows(entities, parents);
  const graphNames = [...entities.values()].flatMap(({ graphName }) => graphName || []);
  const stats: RoamEdnConversionStats = {
    ...counts,
    ...{ entities: entities.size, pages: pages.length, blocks: blocks.length },
    refs: [...entities.values()].reduce((sum, { refs = [] }) => sum + refs.length, 0),
    graphNames: graphNames.sort(compareCodeUnits),
    elapsedMs: performance.now() - startedAt,
  };
  return { rows: buildRows(), childCounts: countChildren(blocks, parents), stats };

  function* buildRows(): Generator<string[]> {
    for (const page of pages) yield buildRoamCsvRow(page, entities, parents);
    for (const block of blocks) {
      const row = buildRoamCsvRow(block, entities, parents);
      row.splice(2, 3, parents.get(block.eid)?.uid ?? "", block.string, String(block.order));
      yield row;
    }
  }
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

/** How many rows stand below a page or block, by its uid. */
function countChildren(blocks: readonly Block[], parents: Parents): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { eid } of blocks) {
    const uid = parents.get(eid)?.uid;
    if (uid) counts.set(uid, (counts.get(uid) ?? 0) + 1);
  }
  return counts;
}

/** What pages and blocks tell alike. */
function buildRoamCsvRow(entity: RoamEdnEntity, entities: Entities, parents: Parents): string[] {
  const { uid = "", title, open, refs = [], createTime, createUser, editTime, editUser } = entity;
  return [
    ...[uid, title ?? "", "", "", ""],
    ...[writeRoamTime(createTime), ...identifyUser(createUser, entities)],
    ...[writeRoamTime(editTime), ...identifyUser(editUser, entities)],
    title === undefined ? String(Number(open ?? false)) : "",
    findPage(entity, parents)?.title ?? "",
    refs.flatMap((ref) => entities.get(ref)?.uid ?? []).join(" "),
  ];
}

function identifyUser(eid: number | undefined, entities: Entities): [uid: string, name: string] {
  const { userUid = "", userDisplayName = "" } = (eid !== undefined && entities.get(eid)) || {};
  return [userUid, userDisplayName];
}

/** A damaged graph may go round in circles. */
function findPage(entity: RoamEdnEntity, parents: Parents): RoamEdnEntity | undefined {
  const seen = new Set<RoamEdnEntity>();
  let ancestor = parents.get(entity.eid);
  while (ancestor && ancestor.title === undefined && !seen.has(ancestor)) {
    seen.add(ancestor);
    ancestor = parents.get(ancestor.eid);
  }
  return ancestor;
}

const compareCodeUnits = (one: string, other: string): number => (one < other ? -1 : Number(one > other));
