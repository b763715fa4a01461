/*
 * Follows the references in the graph of a table to its ordered rows and columns and the texts of
 * its cells. UUIDs join the parts: `resolveOrderedSet` lists those of the rows and columns, and
 * `resolveCellContent` needs both lists to give each cell its place. References that lead nowhere
 * are passed over or leave a cell undefined.
 */
import type { Dictionary, Entry, MapEntry, ObjectData, ObjectReference, StoredText } from "./object-graph.ts";

const UUID_KEY = "UUIDIndex";

type Graph = Pick<ObjectData, "entry" | "keyItem" | "uuidHex">;

/** Rows and columns are known by UUIDs, which stand in objects of their own. */
export function resolveNSUUIDByKeyIndex(
  objectIndex: number | undefined,
  { entry, keyItem, uuidHex }: Graph,
): string | undefined {
  // Without this key name the place is -1, which matches no entry, since keys are read as unsigned
  // numbers.
  const uuidKeyIndex = keyItem.indexOf(UUID_KEY);
  const map = objectIndex === undefined ? undefined : entry[objectIndex]?.customMap;
  const number = map?.mapEntry.find(({ key }) => key === uuidKeyIndex)?.value?.unsignedIntegerValue;
  return number === undefined ? undefined : uuidHex[number];
}

/** The UUIDs of the rows or columns that a table still has, in their order. */
export function resolveOrderedSet({ orderedSet }: Entry, graph: Graph): string[] {
  const { array, contents } = orderedSet?.ordering ?? {};
  if (!array) return [];
  const uuidOf = (reference: ObjectReference | undefined) =>
    resolveNSUUIDByKeyIndex(reference?.objectIndex, graph);
  // Unresolved keys put undefined into the set, which does no harm, as the array holds only
  // strings.
  const live = new Set(orderedSet?.elements?.element.map(({ key }) => uuidOf(key)));
  const contentsUuids = buildContentsUuidMap(contents, graph);
  // The check uses the UUID of the array, and only then is it exchanged for the one that the cells
  // are filed under. With a, b, c in the array, a and c live, and a mapped to x, the result is x,
  // c.
  return array.attachment.flatMap(({ uuid }) => (live.has(uuid) ? (contentsUuids.get(uuid) ?? uuid) : []));
}

function buildContentsUuidMap(contents: Dictionary | undefined, graph: Graph): Map<string, string> {
  const uuids = new Map<string, string>();
  for (const { key, value } of contents?.element ?? []) {
    const keyUuid = resolveNSUUIDByKeyIndex(key?.objectIndex, graph);
    const valueUuid = resolveNSUUIDByKeyIndex(value?.objectIndex, graph);
    // A pair with an unresolved side is skipped, and its item then keeps the UUID of the array.
    if (keyUuid !== undefined && valueUuid !== undefined) uuids.set(keyUuid, valueUuid);
  }
  return uuids;
}

/** The numbers of the objects in a dictionary, by the UUIDs that are its keys. */
export function buildDictUuidMap(entry: Entry | undefined, graph: Graph): Map<string, number> {
  const indices = new Map<string, number>();
  for (const { key, value } of entry?.dictionary?.element ?? []) {
    const uuid = resolveNSUUIDByKeyIndex(key?.objectIndex, graph);
    // Place 0 is valid, hence the comparison with undefined. Of several equal keys, the last
    // counts.
    if (uuid !== undefined && value?.objectIndex !== undefined) indices.set(uuid, value.objectIndex);
  }
  return indices;
}

/** The texts of all cells, row by row. The table keeps them column by column. An empty cell may have none. */
export function resolveCellContent(
  cellColumns: Entry | undefined,
  columnUuids: readonly string[],
  rowUuids: readonly string[],
  graph: Graph,
): (StoredText | undefined)[][] {
  // Makes a new array for each row, as a shared one would show a cell in all rows.
  const grid = rowUuids.map(() => columnUuids.map((): StoredText | undefined => undefined));
  const rowNumbers = new Map(rowUuids.map((uuid, index) => [uuid, index]));
  const columns = buildDictUuidMap(cellColumns, graph);
  for (const [columnNumber, columnUuid] of columnUuids.entries()) {
    // A column that isn't found gives an empty map below, and its cells stay undefined.
    const column = graph.entry[columns.get(columnUuid) ?? -1];
    for (const [rowUuid, cellIndex] of buildDictUuidMap(column, graph)) {
      const row = grid[rowNumbers.get(rowUuid) ?? -1];
      const cell = graph.entry[cellIndex];
      // A cell whose row is no longer in the table finds no row number, and is dropped here.
      if (row && cell) row[columnNumber] = extractCellText(cell, graph);
    }
  }
  return grid;
}

function extractCellText(cell: Entry, { entry }: Graph): StoredText | undefined {
  // A cell may hold its text itself, or point to the object that does.
  const index = cell.registerLatest?.contents?.objectIndex;
  return (index === undefined ? cell : entry[index])?.note;
}

export function findMapEntryByKey(
  mapEntries: readonly MapEntry[],
  keyItems: readonly string[],
  keyName: string,
): MapEntry | undefined {
  const index = keyItems.indexOf(keyName);
  return mapEntries.find(({ key }) => key === index);
}
