import type { Hit } from "./hits.ts";
import { isSecondStep } from "./place.ts";
import type { HitPage } from "./search-vault.ts";

type Hits = Pick<HitPage, "hits" | "next">;

/**
 * Puts what was found by word and by meaning first, and behind it whatever else the pages of the search by word hold.
 * The first one is joined with the second, if that came at once. Further pages never change what stands above them.
 */
export function joinAnswers(joined: readonly Hit[], pages: readonly Hits[]): readonly Hits[] {
  // They know where the words stand.
  const atOnce = pages.slice(0, isSecondStep(pages[0]?.next) ? 2 : 1);
  const byWord = new Map(atOnce.flatMap(({ hits }) => hits.map((hit) => [hit._id, hit])));
  const first = joined.flatMap((hit) => byWord.get(hit._id) ?? (hit.isClose ? hit : []));
  const ids = new Set(first.map(({ _id }) => _id));
  return [{ hits: first }, ...pages.map(({ hits }) => ({ hits: hits.filter(({ _id }) => !ids.has(_id)) }))];
}
