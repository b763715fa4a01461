import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import type { RankedBlock } from "./text-ranking.ts";

/** Nobody sees from a text that it is better by less than this. */
const NOTICED_RATIO = 1.1;

/** Of neighbours that are about equally good, the newest comes first. */
export function putNewestFirst(db: QueryConnection, ranked: readonly RankedBlock[]): RankedBlock[] {
  if (ranked.length < 2) return [...ranked];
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
