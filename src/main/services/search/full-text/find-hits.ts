import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { joinRepetitions } from "../../vault-query/reading/find-repetitions.ts";
import type { FoundTexts } from "./find-texts.ts";
import type { PageRange } from "./search-matches.ts";

export interface FoundHits extends Pick<FoundTexts, "terms" | "normalizations"> {
  /** The ranks by the ids of the blocks, the best first. */
  readonly ranks: ReadonlyMap<number, number>;
  readonly hasMore: boolean;
}

/**
 * A page of hits, which may join several finds each: a message and the paragraph that repeats it often lie pages apart. So
 * all finds before the end of the page are joined, then the page is cut from them.
 */
export function findHits(
  db: QueryConnection,
  find: (page: PageRange) => FoundTexts,
  { limit, offset }: PageRange,
): FoundHits {
  const end = offset + limit;
  // Most messages of chats are found twice.
  for (let count = 2 * (end + 1); ; count *= 2) {
    const { ranked, terms, normalizations } = find({ limit: count, offset: 0 });
    const ranks = new Map(ranked.map(({ _id, rank }) => [_id, rank]));
    const hits = joinRepetitions(db, [...ranks.keys()]);
    const hasMore = hits.length > end;
    if (hasMore || ranked.length < count) {
      const page = hits.slice(offset, end);
      return { ranks: new Map(page.map((id) => [id, ranks.get(id)!])), hasMore, terms, normalizations };
    }
  }
}
