import type { CsvRecord } from "../../shared/csv.ts";
import type { Cancellation } from "./cancellation.ts";
import { SnapshotFile } from "./snapshot-file.ts";

const STEP_BYTES = 4 * 1024;
/** How far a block is looked for when it isn't where it was expected. */
const REACH_BYTES = 1024 * 1024;

const LAST_COLUMNS = ",diff_type,changes,is_boundary,is_entry";
const UNCHANGED_FATE = /,(?:added|unchanged),\[\],[01],[01]\n$/;
const LONGEST_FATE = ",unchanged,[],0,0\n".length;

const CANONICAL_COLUMNS = [
  "sourceUid",
  "content",
  "ctime",
  "mtime",
  "container",
  "sequence",
  "structureType",
  "metadata",
];

export interface Snapshot {
  readonly path: string;
  /** Places where records begin, in their order, and the end. */
  readonly anchors: readonly number[];
}

/** Is told of blocks that only one of two snapshots holds. */
export type TellDifference = (only: {
  readonly newer: readonly CsvRecord[];
  readonly older: readonly CsvRecord[];
}) => void;

/**
 * Tells piece by piece in what the snapshot of an event differs from a later one, or all of it when there is no later one.
 * Most of two neighbours is the same, byte by byte, and needs no closer look: so a chain of them is compared about as fast
 * as it can be read. A block in another place may be told for both snapshots.
 */
export async function compareSnapshots(
  newer: Snapshot | undefined,
  olderPath: string,
  tell: TellDifference,
  signal?: Cancellation,
): Promise<Snapshot> {
  const older = await SnapshotFile.open(olderPath);
  const anchors: number[] = [];
  try {
    if (newer) await compareWith(newer, older, { anchors, tell, signal });
    while (older.position < older.size) {
      signal?.throwIfAborted();
      anchors.push(older.position);
      tell({ newer: [], older: takeAll(older, STEP_BYTES) });
    }
    return { path: olderPath, anchors: [...anchors, older.size] };
  } finally {
    older.close();
  }
}

/** Prepares a snapshot for being compared with earlier ones. */
export async function anchorSnapshot(path: string, signal?: Cancellation): Promise<Snapshot> {
  const snapshot = await SnapshotFile.open(path);
  const anchors: number[] = [];
  try {
    while (snapshot.position < snapshot.size) {
      signal?.throwIfAborted();
      anchors.push(snapshot.position);
      snapshot.pass(snapshot.peek(STEP_BYTES));
    }
    return { path, anchors: [...anchors, snapshot.size] };
  } finally {
    snapshot.close();
  }
}

async function compareWith(
  { path, anchors: newerAnchors }: Snapshot,
  older: SnapshotFile,
  { anchors, tell, signal }: { anchors: number[]; tell: TellDifference; signal: Cancellation | undefined },
): Promise<void> {
  const newer = await SnapshotFile.open(path);
  const columns = newer.columns.join();
  const isComparable = columns === older.columns.join() && columns.endsWith(LAST_COLUMNS);
  try {
    for (const anchor of newerAnchors) {
      while (newer.position < anchor) {
        signal?.throwIfAborted();
        const length = anchor - newer.position;
        if (!isComparable) {
          tell({ newer: takeAll(newer, length), older: [] });
          continue;
        }
        anchors.push(older.position);
        if (newer.continuesLike(older, length)) {
          newer.position += length;
          older.position += length;
        } else {
          comparePiece(newer, older, length, tell);
        }
      }
    }
  } finally {
    newer.close();
  }
}

/** Compares the next records of the newer snapshot with those that stand in their place in the older one. */
function comparePiece(newer: SnapshotFile, older: SnapshotFile, length: number, tell: TellDifference): void {
  const ahead = newer.peek(length);
  const [newerRecords, olderRecords] = findCommonEnd(ahead, older.peek(length)) ??
    findCommonEnd(ahead, older.peek(REACH_BYTES)) ?? [ahead, []];
  newer.pass(newerRecords);
  older.pass(olderRecords);
  // Few records differ in more than what their events did to the block, and hardly any in the block itself.
  const written = withoutCommon(newerRecords, olderRecords, withoutFate);
  const [onlyNewer, onlyOlder] = withoutCommon(
    written[0].map((record) => newer.parse(record)),
    written[1].map((record) => older.parse(record)),
    (record) => CANONICAL_COLUMNS.map((column) => record[column]).join("\0"),
  );
  tell({ newer: onlyNewer, older: onlyOlder });
}

/** Both up to the last block that both hold; nothing when they have none in common. */
function findCommonEnd(newer: string[], older: string[]): [string[], string[]] | undefined {
  const lastOfNewer = newer.at(-1);
  const lastOfOlder = older.at(-1);
  if (lastOfNewer === undefined || lastOfOlder === undefined) return undefined;
  if (beginningOf(lastOfNewer) === beginningOf(lastOfOlder)) return [newer, older];
  const places = new Map(older.map((record, index) => [beginningOf(record), index]));
  const end = newer.findLastIndex((record) => places.has(beginningOf(record)));
  if (end === -1) return undefined;
  return [newer.slice(0, end + 1), older.slice(0, places.get(beginningOf(newer[end]!))! + 1)];
}

/** Leaves out that an event added a block or left it alone. The records end with that, and with the block's flags. */
function withoutFate(record: string): string {
  const fate = UNCHANGED_FATE.exec(record.slice(-LONGEST_FATE));
  return fate ? record.slice(0, -fate[0].length) : record;
}

/** Begins with the name of the block. */
function beginningOf(record: string): string {
  return record.slice(0, record.indexOf(","));
}

/** Items count as the same by their names. Nearly all stand in the same place in both lists. */
function withoutCommon<Item>(
  some: readonly Item[],
  others: readonly Item[],
  nameOf: (item: Item) => string,
): [Item[], Item[]] {
  const isElsewhere = (item: Item, index: number, list: readonly Item[]) => {
    const other = (list === some ? others : some)[index];
    return other === undefined || (item !== other && nameOf(item) !== nameOf(other));
  };
  const someElsewhere = some.filter(isElsewhere);
  const othersElsewhere = others.filter(isElsewhere);
  const counts = new Map<string, number>();
  for (const item of othersElsewhere) counts.set(nameOf(item), (counts.get(nameOf(item)) ?? 0) + 1);
  const take = (item: Item) => {
    const count = counts.get(nameOf(item)) ?? 0;
    if (count > 0) counts.set(nameOf(item), count - 1);
    return count > 0;
  };
  const onlySome = someElsewhere.filter((item) => !take(item));
  return [onlySome, othersElsewhere.filter(take)];
}

function takeAll(snapshot: SnapshotFile, length: number): CsvRecord[] {
  const records = snapshot.peek(length);
  snapshot.pass(records);
  return records.map((record) => snapshot.parse(record));
}
