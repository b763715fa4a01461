import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import { createEntryFinder } from "./find-entry.ts";
import type { RankedBlock } from "./text-ranking.ts";

/** Nobody sees from a text that it is better by less than this. */
const NOTICED_RATIO = 1.1;
/** A list shows no more of an entry at first. */
const KEPT_TOGETHER = 3;

/**
 * Of neighbours that are about equally good, the newest comes first. Behind the best find of an entry stand its next ones:
 * titles are short and rank above the texts below them.
 */
export function orderForPeople(db: QueryConnection, ranked: readonly RankedBlock[]): RankedBlock[] {
  return ranked.length < 2 ? [...ranked] : keepEntriesTogether(db, putNewestFirst(db, ranked));
}

function putNewestFirst(db: QueryConnection, ranked: readonly RankedBlock[]): RankedBlock[] {
  const ids = ranked.map(({ _id }) => _id);
  const query = sql<{ _id: number; ctime: number }>`
    SELECT _id, ctime FROM block WHERE ${isAmong("block._id", ids)}`;
  const times = new Map(db.all(query.compile(db.compose)).map(({ _id, ctime }) => [_id, ctime]));
  const timeOf = ({ _id }: RankedBlock) => times.get(_id) ?? 0;
  return groupEquals(ranked).flatMap((equals) =>
    equals.toSorted((one, other) => timeOf(other) - timeOf(one) || one.rank - other.rank),
  );
}

function groupEquals(ranked: readonly RankedBlock[]): RankedBlock[][] {
  const groups: RankedBlock[][] = [];
  for (const block of ranked) {
    const group = groups.at(-1);
    const isEqual = group && group[0]!.rank <= block.rank && group[0]!.rank >= block.rank * NOTICED_RATIO;
    if (isEqual) group.push(block);
    else groups.push([block]);
  }
  return groups;
}

function keepEntriesTogether(db: QueryConnection, ranked: readonly RankedBlock[]): RankedBlock[] {
  const findEntry = createEntryFinder(db);
  const entries = Map.groupBy(ranked, ({ _id }) => findEntry(_id));
  const firsts = new Map([...entries.values()].map((finds) => [finds[0]!, finds.slice(0, KEPT_TOGETHER)]));
  const moved = new Set([...firsts.values()].flat());
  return ranked.flatMap((block) => firsts.get(block) ?? (moved.has(block) ? [] : block));
}
