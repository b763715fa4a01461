import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import { createEntryFinder } from "./find-entry.ts";
import type { RankedBlock } from "./text-ranking.ts";

/** Nobody sees from a text that it is better by less than this. */
const NOTICED_RATIO = 1.1;
/** A list shows no more of an entry at first. */
const KEPT_TOGETHER = 3;

/** For SQL: in which step of equally good matches one stands, from the best on. Only people take nearly the same for equal. */
export const stepOf = (
  rank: RawBuilder<unknown>,
  best: RawBuilder<unknown>,
  isForPeople: boolean,
): RawBuilder<unknown> =>
  isForPeople ? sql`floor(log(${sql.lit(NOTICED_RATIO)}, ${best} / ${rank}))` : rank;

/** For SQL: the lowest rank of the step in which one stands. */
export const endOfStep = (
  rank: RawBuilder<unknown>,
  best: RawBuilder<unknown>,
  isForPeople: boolean,
): RawBuilder<unknown> =>
  isForPeople ? sql`${best} / pow(${sql.lit(NOTICED_RATIO)}, 1 + ${stepOf(rank, best, true)})` : rank;

/** Of those that are equally good, the newest comes first. */
export function putNewestFirst(
  db: QueryConnection,
  ranked: readonly RankedBlock[],
  isForPeople: boolean,
): RankedBlock[] {
  const best = ranked.reduce((lowest, { rank }) => Math.min(lowest, rank), 0);
  const query = sql<{ _id: number; time: number }>`
    SELECT _id, ${sql.raw(ownTime("block"))} AS time FROM block INDEXED BY idx_block_id_ctime
    WHERE ${isAmong(
      "block._id",
      ranked.map(({ _id }) => _id),
    )}`;
  const times = new Map(db.all(query.compile(db.compose)).map(({ _id, time }) => [_id, time]));
  return ranked
    .map((block) => ({
      block,
      step: isForPeople ? Math.floor(Math.log(best / block.rank) / Math.log(NOTICED_RATIO)) : block.rank,
      time: times.get(block._id) ?? 0,
    }))
    .toSorted(
      (one, other) => one.step - other.step || other.time - one.time || one.block.rank - other.block.rank,
    )
    .map(({ block }) => block);
}

/** Behind the best find of an entry stand its next ones: titles are short and rank above the texts below them. */
export function keepEntriesTogether(db: QueryConnection, ranked: readonly RankedBlock[]): RankedBlock[] {
  const findEntry = createEntryFinder(db);
  const entries = Map.groupBy(ranked, ({ _id }) => findEntry(_id));
  const firsts = new Map([...entries.values()].map((finds) => [finds[0]!, finds.slice(0, KEPT_TOGETHER)]));
  const moved = new Set([...firsts.values()].flat());
  return ranked.flatMap((block) => firsts.get(block) ?? (moved.has(block) ? [] : block));
}
